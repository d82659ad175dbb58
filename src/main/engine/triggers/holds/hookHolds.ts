import { and, eq, gte, lt } from 'drizzle-orm';
import { getDb, hooks, timestamp, workflowRuns } from '#main/db/index.ts';
import {
  hasCauseEnded,
  holdOf,
  holdWork,
  parseSchedule,
  prevFireAt,
  type NewHold,
  type Work,
} from '#main/lib/index.ts';
import { mayHaveActed } from '../../recovery/mayHaveActed.ts';
import type { RunRow } from '../../runs.ts';
import { readHook, type HookRow } from '../hooks/hookRows.ts';
import { causeOfFailure } from './causes.ts';

export const workOf = (hookId: string): Work => ({ kind: 'hook', workId: hookId });

/** When a schedule was due last. Undefined for one whose first time is still to come. */
export function lastDue({ type, config }: HookRow, now = Date.now()): number | undefined {
  const schedule = type === 'schedule' ? parseSchedule(config) : null;
  return schedule ? prevFireAt(schedule, now) : undefined;
}

/** When a schedule was due last; now for whatever else fires. */
export const firingTime = (hook: HookRow | undefined, now = Date.now()): number =>
  (hook && lastDue(hook, now)) ?? now;

/**
 * Whether a schedule must not even try: it has failed again and again, or no model would answer its run. Everything
 * else that may hold it is looked at before each run.
 */
export function mustWait(hookId: string): boolean {
  const held = holdOf(workOf(hookId));
  return (held?.cause === 'failures' || held?.cause === 'model') && !hasCauseEnded(held);
}

/** A schedule could not start its work, which is still owed. So it has not been triggered, whoever asks when it was. */
export function holdFiring(hook: HookRow, cause: NewHold): void {
  const { id, workspaceId, lastTriggeredAt } = hook;
  holdWork(workspaceId, workOf(id), { ...cause, since: timestamp(firingTime(hook)) });
  getDb().update(hooks).set({ lastTriggeredAt }).where(eq(hooks.id, id)).run();
}

/**
 * Holds the schedule of a run that has failed for a cause outside of it; false when there is none, and it was the run's
 * own failure. What the run should have done is owed once more, if it has changed nothing yet.
 */
export function holdAfterFailure(run: RunRow, error?: unknown): boolean {
  const hook = run.triggeredBy ? readHook(run.triggeredBy) : undefined;
  if (hook?.type !== 'schedule') return false;
  const work = workOf(hook.id);
  const before = holdOf(work);
  if (before && before.cause !== 'failures') return true;
  const cause = causeOfFailure(run, error);
  if (!cause) return false;
  const due = timestamp(firingTime(hook, Date.parse(run.startTime)));
  const since = isStillOwed(due, run) ? due : timestamp();
  const hold = { ...cause, causeId: cause.causeId ?? '', since };
  if (hasCauseEnded({ ...work, ...hold, workspaceId: run.workspaceId })) return false;
  holdWork(run.workspaceId, work, hold);
  return true;
}

/** One trouble may follow another. */
const TRIES = 3;

/** Whether nothing has been done yet of what was due then, by this run or an earlier one for it. */
function isStillOwed(due: string, run: RunRow): boolean {
  const { triggeredBy: hookId, startTime: start } = workflowRuns;
  const earlier = getDb()
    .select()
    .from(workflowRuns)
    .where(and(eq(hookId, run.triggeredBy ?? ''), gte(start, due), lt(start, run.startTime)))
    .all();
  return (
    earlier.length < TRIES &&
    earlier.every(({ status }) => status !== 'completed') &&
    ![run, ...earlier].some(mayHaveActed)
  );
}
