/*
 * Reads how the jobs of a room stand and lets them be paused or resumed. The listing joins each
 * job with its newest claim and that claim's run, then adds schedules, holds and the pause of the
 * room in memory. Nothing of the result is stored, so it is worked out anew on each call. Pausing
 * and resuming use the same listing to find out whether a schedule has stopped, then write the job
 * row and switch its hooks in one transaction.
 */
import { and, eq, inArray, sql } from 'drizzle-orm';
import {
  agents,
  getDb,
  hooks,
  playbooks,
  programRoomResponsibilities as jobs,
  programRoomResponsibilityRuns as claims,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { listHeldWork, refusal } from '#main/lib/index.ts';
import type { ProgramRoomResponsibilityStatus } from '#shared/rooms/index.ts';
import { isProgramPaused } from '../definitions/charterRow.ts';
import { nextRun } from './cadence.ts';
import { switchJobHooks } from './jobHooks.ts';
import {
  acceptedEntryOf,
  jobsOfProgram,
  outcomeOf,
  requireJob,
  RESPONSIBILITY_NOT_FOUND,
  responsibilityCheckpointSchema,
  writeJob,
} from './jobRows.ts';

const SCHEDULE_STOPPED =
  'Its schedule stopped after several failures in a row. Resume the job to switch it on again.';

/** One query, however many jobs and claims there are. */
const readJobs = (workspaceId: string, programId: string) =>
  getDb()
    .select({
      job: jobs,
      agentName: agents.name,
      recurrencePausedAt: playbooks.recurrencePausedAt,
      claim: {
        id: claims.id,
        runId: claims.runId,
        status: claims.status,
        triggerKind: claims.triggerKind,
        error: claims.error,
        claimedAt: claims.claimedAt,
      },
      run: { status: runs.status, error: runs.error, endTime: runs.endTime },
      // The plus keeps the store on the index of runs.
      cards: sql<number>`(SELECT count(*) FROM feed_items WHERE feed_items.run_id = ${claims.runId} AND +record_type = 'room_result')`,
    })
    .from(jobs)
    .leftJoin(agents, eq(agents.id, jobs.accountableAgentId))
    .leftJoin(playbooks, eq(playbooks.id, jobs.playbookId))
    .leftJoin(
      claims,
      sql`${claims}.rowid = (SELECT rowid FROM ${claims} AS newest WHERE newest.responsibility_id = ${jobs.id} ORDER BY claimed_at DESC, rowid DESC LIMIT 1)`,
    )
    .leftJoin(runs, eq(runs.id, claims.runId))
    .where(jobsOfProgram(workspaceId, programId))
    .orderBy(sql`${jobs}.rowid`)
    .all();

/** By playbook. */
function readSchedules(workspaceId: string, playbookIds: string[]) {
  // Hooks of other types are left out, so a job that starts on events alone has no entry here and
  // shows no next time.
  const found = getDb()
    .select({
      id: hooks.id,
      playbookId: hooks.playbookId,
      active: hooks.active,
      blocker: hooks.dependencyBlockerReason,
    })
    .from(hooks)
    .where(
      and(
        eq(hooks.workspaceId, workspaceId),
        eq(hooks.type, 'schedule'),
        inArray(hooks.playbookId, playbookIds),
      ),
    )
    .all();
  return new Map(found.map((hook) => [hook.playbookId, hook]));
}

export function listProgramRoomResponsibilities(
  workspaceId: string,
  programId: string,
): ProgramRoomResponsibilityStatus[] {
  const rows = readJobs(workspaceId, programId);
  // Without jobs there is nothing to look up, so the reads of schedules, holds and the room's
  // pause are skipped.
  if (rows.length === 0) return [];
  const schedules = readSchedules(
    workspaceId,
    rows.map(({ job }) => job.playbookId),
  );
  const held = new Map(listHeldWork(workspaceId).map((work) => [work.workId, work]));
  // A paused room takes away the next time of its jobs but leaves their own status as it is.
  const isRoomPaused = isProgramPaused(workspaceId, programId);
  const now = timestamp();

  return rows.map(({ job, agentName, recurrencePausedAt, claim, run, cards }) => {
    const { id, title, kind, status, accountableAgentId, nextEligibleAt: stored } = job;
    const { cadence } = acceptedEntryOf(job);
    // A job that is paused or blocked gets no schedule here, so its switched-off hook is not
    // mistaken for one that failures have stopped. Below, a hold on the job itself goes before one
    // on its schedule.
    const schedule = status === 'active' ? schedules.get(job.playbookId) : undefined;
    // Its schedule is held by what any workflow needs, the job itself by what its room found missing.
    const hold = (status === 'active' && (held.get(id) ?? held.get(schedule?.id ?? ''))) || null;
    // A switched-off hook is not enough: it takes a pause time on the playbook or a blocker on the
    // hook as well. A stopped schedule then replaces the blocked reason and empties the hold, so
    // one explanation is shown.
    const scheduleStopped =
      hold?.cause === 'failures' ||
      (schedule?.active === false && Boolean(recurrencePausedAt ?? schedule.blocker));
    const willFire = schedule?.active && !scheduleStopped && !isRoomPaused;
    // Each number falls back by itself to the count of the latest run's cards. With 3 cards and a
    // checkpoint that holds just 5 reviewed, the coverage is 5 reviewed and 3 staged.
    const { reviewed = cards, staged = cards } =
      responsibilityCheckpointSchema.safeParse(job.checkpointJson).data ?? {};
    return {
      id,
      playbookId: job.playbookId,
      key: job.responsibilityKey,
      title,
      kind,
      accountableAgentId,
      accountableAgentName: agentName ?? 'Unavailable teammate',
      cadence,
      status,
      blockedReason: scheduleStopped ? SCHEDULE_STOPPED : job.blockedReason,
      scheduleStopped,
      held: scheduleStopped ? null : hold,
      lastCheckedAt: run?.endTime ?? job.lastCheckedAt,
      nextEligibleAt: willFire ? (stored && stored > now ? stored : nextRun(cadence)) : null,
      latestRun: claim && {
        id: claim.runId ?? claim.id,
        ...outcomeOf(claim, run),
        triggerKind: claim.triggerKind,
        claimedAt: claim.claimedAt,
      },
      coverage: { reviewed, staged },
    };
  });
}

/** True when hooks were switched. Resuming an active job switches on a schedule that failures have stopped. */
export function setProgramRoomResponsibilityPaused(
  workspaceId: string,
  programId: string,
  responsibilityId: string,
  paused: boolean,
): boolean {
  const job = requireJob(workspaceId, programId, responsibilityId, RESPONSIBILITY_NOT_FOUND);
  if (!paused && job.status === 'blocked') {
    throw refusal(
      job.blockedReason ?? 'This responsibility is blocked. Reactivate it from the accepted room setup.',
    );
  }
  const status = paused ? 'paused' : 'active';
  // This is a function because it reads the whole list again, which is needed just when the status
  // already fits. A paused job is never reported as stopped, so pausing it twice ends at the next
  // check.
  const hasStopped = () =>
    listProgramRoomResponsibilities(workspaceId, programId).some(
      ({ id, scheduleStopped }) => id === job.id && scheduleStopped,
    );
  if (job.status === status && !hasStopped()) return false;
  // The row and the hooks change together: an error while switching undoes the new status too.
  return getDb().transaction(() => {
    writeJob(job.id, {
      status,
      blockedReason: null,
      nextEligibleAt: paused ? null : nextRun(acceptedEntryOf(job).cadence),
    });
    return switchJobHooks(job, !paused);
  });
}
