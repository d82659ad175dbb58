/*
 * Keeps a playbook's count of failures in a row and holds its active schedule once the count
 * reaches the playbook's own threshold. The hold lies on the hook's work and leaves the hook row
 * active; `recurrencePausedAt` on the playbook records it. `resumeRecurrence` undoes both and
 * starts the count again.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { holdOf, holdWork, releaseWork } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { workOf } from '../holds/hookHolds.ts';
import type { HookRow } from '../hooks/hookRows.ts';
import type { TickOutcome } from './recordTickOutcome.ts';

const log = createLogger('hook-executor');

/**
 * Counts the runs of a playbook that failed in a row, and holds its schedule when there were too many, until the owner
 * has it go on.
 */
export function updatePlaybookFailureHealth(playbookId: string, outcome: TickOutcome): void {
  const db = getDb();
  const { consecutiveFailures, recurrencePausedAt, taskConfig } = playbooks;
  const playbook = db
    .select({ consecutiveFailures, recurrencePausedAt, taskConfig })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId))
    .get();
  if (!playbook) return;
  const write = (fields: Partial<typeof playbooks.$inferInsert>) =>
    db.update(playbooks).set(fields).where(eq(playbooks.id, playbookId)).run();

  if (outcome !== 'failed') {
    if (playbook.consecutiveFailures > 0) write({ consecutiveFailures: 0 });
    return;
  }
  const failures = playbook.consecutiveFailures + 1;
  const threshold = playbook.taskConfig?.failurePauseThreshold;
  // Without a threshold nothing is paused. With 3, the failures counted 1 and 2 pass and the third
  // is due; while `recurrencePausedAt` is set, further failures only raise the count.
  const isDue = threshold != null && failures >= threshold && !playbook.recurrencePausedAt;
  const schedule = isDue ? activeScheduleOf(playbookId) : undefined;
  // The count is kept even with no schedule to hold, so once one is active the next failure can
  // pause it at once.
  if (!schedule) {
    write({ consecutiveFailures: failures });
    return;
  }
  db.transaction(() => {
    write({ consecutiveFailures: failures, recurrencePausedAt: timestamp() });
    holdForFailures(schedule, failures);
  });
  log.warn(
    { playbookId, hookId: schedule.id, consecutiveFailures: failures, threshold },
    'Recurrence auto-paused after consecutive failures (task-playbook)',
  );
}

const activeScheduleOf = (playbookId: string) =>
  getDb()
    .select()
    .from(hooks)
    .where(and(eq(hooks.playbookId, playbookId), eq(hooks.type, 'schedule'), eq(hooks.active, true)))
    .get();

export const holdForFailures = ({ id, workspaceId }: HookRow, failures: number): void =>
  holdWork(workspaceId, workOf(id), { cause: 'failures', reason: `It failed ${failures} times in a row.` });

/** The owner has the playbook's schedule go on, so failures count anew and can pause it again. */
export function resumeRecurrence(playbookId: string | null): void {
  if (!playbookId) return;
  const { id } = hooks;
  for (const hook of getDb().select({ id }).from(hooks).where(eq(hooks.playbookId, playbookId)).all()) {
    const work = workOf(hook.id);
    // A hold with another cause stays, since going on after failures does not settle it.
    if (holdOf(work)?.cause === 'failures') releaseWork(work);
  }
  // Both fields must be cleared: a count left at the threshold would pause again on the next
  // failure, and a time left in place would prevent any later pause.
  getDb()
    .update(playbooks)
    .set({ consecutiveFailures: 0, recurrencePausedAt: null })
    .where(eq(playbooks.id, playbookId))
    .run();
}
