import { and, eq, gte, isNull, lte, or, type SQL } from 'drizzle-orm';
import { getDb, hooks, rowCount, timestamp, workflowRuns } from '#main/db/index.ts';
import { holdOf, holdWork, parseSchedule, releaseWork, type HeldWork, type Work } from '#main/lib/index.ts';
import { readHook, type HookRow } from '../hooks/hookRows.ts';
import { lastDue, workOf } from './hookHolds.ts';

const SOON_MS = 3_600_000;

/** What comes again so soon needs no word of the owner's. */
export function comesAgainSoon(config: HookRow['config'], now: number): boolean {
  const next = parseSchedule(config)?.nextRun(new Date(now));
  return next ? next.getTime() - now <= SOON_MS : false;
}

const missedWork = (hookId: string): Work => ({ kind: 'missed_schedule', workId: hookId });

/**
 * A schedule was due while Tavrin was closed or the computer asleep, and does not make up for it by itself. The owner is
 * told and decides, until it runs again. What is held makes up for it when its cause has gone.
 */
export function noteMissed({ id, workspaceId, config }: HookRow, due: number): void {
  if (holdOf(workOf(id)) || comesAgainSoon(config, Date.now())) return;
  // The owner is told of the latest time, and settles those before it with it.
  forgetMissed(id);
  holdWork(workspaceId, missedWork(id), { cause: 'missed', reason: '', since: timestamp(due) });
}

export const forgetMissed = (hookId: string): void => releaseWork(missedWork(hookId));

/** The owner lets it be: that firing is dealt with, and no list calls it overdue. */
export function skipMissed(hookId: string): void {
  const missed = holdOf(missedWork(hookId));
  if (missed) getDb().update(hooks).set({ lastTriggeredAt: missed.since }).where(eq(hooks.id, hookId)).run();
  forgetMissed(hookId);
}

/** Whether the owner has run the workflow since, or has moved its only time to another day. */
export function hasRunSince({ workId, since }: HeldWork): boolean {
  const hook = readHook(workId);
  return !hook?.active || lastDue(hook) === undefined || isRunSince(hook, since);
}

/** Whether the workflow has been run since, in earnest and by whomever. */
export function isRunSince({ playbookId: id }: HookRow, since: string, which?: SQL): boolean {
  const { playbookId, startTime, mode } = workflowRuns;
  return (
    Boolean(id) &&
    rowCount(
      workflowRuns,
      and(
        eq(playbookId, id ?? ''),
        gte(startTime, since),
        // Later ones are from a clock that was wrong.
        lte(startTime, timestamp()),
        or(isNull(mode), eq(mode, 'normal')),
        which,
      ),
    ) > 0
  );
}
