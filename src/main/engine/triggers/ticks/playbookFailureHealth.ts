import { and, eq } from 'drizzle-orm';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { TickOutcome } from './recordTickOutcome.ts';

const log = createLogger('hook-executor');

/**
 * Counts the runs of a playbook that failed in a row and switches its schedule off when there were too many. The
 * scheduler need not hear of it: an inactive hook does not fire.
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
  const isDue = threshold != null && failures >= threshold && !playbook.recurrencePausedAt;
  const schedule = isDue ? activeScheduleOf(playbookId) : undefined;
  if (!schedule) {
    write({ consecutiveFailures: failures });
    return;
  }
  db.transaction((tx) => {
    write({ consecutiveFailures: failures, recurrencePausedAt: timestamp() });
    tx.update(hooks).set({ active: false }).where(eq(hooks.id, schedule.id)).run();
  });
  log.warn(
    { playbookId, hookId: schedule.id, consecutiveFailures: failures, threshold },
    'Recurrence auto-paused after consecutive failures (task-playbook)',
  );
}

const activeScheduleOf = (playbookId: string) =>
  getDb()
    .select({ id: hooks.id })
    .from(hooks)
    .where(and(eq(hooks.playbookId, playbookId), eq(hooks.type, 'schedule'), eq(hooks.active, true)))
    .get();

/** The playbook's schedule is on again, so failures count anew and can pause it again. */
export function resumeRecurrence(playbookId: string | null): void {
  if (!playbookId) return;
  getDb()
    .update(playbooks)
    .set({ consecutiveFailures: 0, recurrencePausedAt: null })
    .where(eq(playbooks.id, playbookId))
    .run();
}
