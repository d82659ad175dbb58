/** What a standing job waits for. It stays switched on, and goes on by itself when that has gone. */
import { eq } from 'drizzle-orm';
import { dispatchPlaybookRun } from '#main/engine/index.ts';
import { getDb, programRoomResponsibilities as jobs } from '#main/db/index.ts';
import { holdOf, holdWork, knowHoldCause, releaseWork, type NewHold, type Work } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { accountCause } from '../setup/accounts.ts';
import { blocksSetup, getProgramRoomSetupReadiness } from '../setup/readiness.ts';
import { getAgent } from '#main/runtime/index.ts';
import { listMaterials } from '../workspace/materials.ts';
import { listJobRows, type JobRow } from './jobRows.ts';

const log = createLogger('room-jobs');

const jobRow = (id: string): JobRow | undefined => getDb().select().from(jobs).where(eq(jobs.id, id)).get();
const workOf = (jobId: string): Work => ({ kind: 'room_job', workId: jobId });

export const holdJob = ({ id, workspaceId, roomId }: JobRow, cause: NewHold): void =>
  holdWork(workspaceId, workOf(id), { ...cause, causeId: cause.causeId ?? roomId });

export const freeJob = (jobId: string): void => releaseWork(workOf(jobId));

/** What the job itself needs and does not have. Whatever else the room lacks does not hold it up. */
export function causeAgainstJob(job: JobRow): NewHold | undefined {
  const { workspaceId, programId, setupId, setupRevision, responsibilityKey: jobKey } = job;
  const agent = getAgent(job.accountableAgentId, workspaceId);
  if (agent?.status === 'inactive') {
    const reason = `${agent.name} is inactive. Make ${agent.name} active again, or hand the job over.`;
    return { cause: 'missing', reason };
  }
  const { items } = getProgramRoomSetupReadiness({
    workspaceId,
    setupId,
    expectedRevision: setupRevision,
    providedMaterial: listMaterials(workspaceId, programId).length > 0,
    jobKey,
  });
  const missing = items.find(blocksSetup);
  if (!missing) return undefined;
  const { selectedConnectionId, label, detail } = missing;
  return (
    (selectedConnectionId && accountCause(selectedConnectionId)) || {
      cause: 'missing',
      reason: `${label}: ${detail}`,
    }
  );
}

/** Once the owner has given the job what it lacked, wherever that was. */
export const knowWhatJobsLack = (): (() => void) =>
  knowHoldCause('missing', ({ kind, workId }) => {
    const job = kind === 'room_job' ? jobRow(workId) : undefined;
    return job !== undefined && !causeAgainstJob(job);
  });

/** Makes up once for what the job has missed. */
export async function resumeHeldJob(jobId: string, since: string): Promise<void> {
  const job = jobRow(jobId);
  if (job?.status !== 'active') return;
  try {
    await dispatchPlaybookRun(job.playbookId, {
      responsibilityTriggerKey: `held:${jobId}:${since}`,
      responsibilityTriggerKind: 'schedule',
    });
  } catch (err) {
    log.info({ err, jobId }, 'A job that was held cannot go on yet');
  }
}

/** After the room's accounts or files have changed. */
export async function resumeCompleteJobs(workspaceId: string, programId: string): Promise<void> {
  for (const job of listJobRows(workspaceId, programId)) {
    const held = holdOf(workOf(job.id));
    if (held?.cause !== 'missing' || causeAgainstJob(job)) continue;
    freeJob(job.id);
    await resumeHeldJob(job.id, held.since);
  }
}
