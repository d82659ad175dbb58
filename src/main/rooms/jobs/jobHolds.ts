/** What a standing job waits for. It stays switched on, and goes on by itself when that has gone. */
import { eq } from 'drizzle-orm';
import { dispatchPlaybookRun } from '#main/engine/index.ts';
import { getDb, programRoomResponsibilities as jobs } from '#main/db/index.ts';
import { holdOf, holdWork, releaseWork, type NewHold, type Work } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { accountCause } from '../setup/accounts.ts';
import { blocksSetup, getProgramRoomSetupReadiness } from '../setup/readiness.ts';
import { listMaterials } from '../workspace/materials.ts';
import { listJobRows, type JobRow } from './jobRows.ts';

const log = createLogger('room-jobs');

const workOf = (jobId: string): Work => ({ kind: 'room_job', workId: jobId });

export const holdJob = ({ id, workspaceId, roomId }: JobRow, cause: NewHold): void =>
  holdWork(workspaceId, workOf(id), { ...cause, causeId: cause.causeId ?? roomId });

export const freeJob = (jobId: string): void => releaseWork(workOf(jobId));

/** What the job itself needs and does not have. Whatever else the room lacks does not hold it up. */
export function causeAgainstJob(job: JobRow): NewHold | undefined {
  const { workspaceId, programId, setupId, setupRevision, responsibilityKey: jobKey } = job;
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

/** Makes up once for what the job has missed. */
export async function resumeHeldJob(jobId: string, since: string): Promise<void> {
  const job = getDb().select().from(jobs).where(eq(jobs.id, jobId)).get();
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
