/*
 * Looks for inactive schedules whose dependency count has reached 3 with a reason noted, or whose
 * playbook has its recurrence paused. Each row is judged by its job or playbook, and `takeUp`
 * switches on the wanted ones. A schedule that is on no longer matches the query, so another call
 * passes it by.
 */
import { and, eq, isNotNull, or, sql } from 'drizzle-orm';
import { getDb, hooks, playbooks, programRoomResponsibilities as jobs } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { HookRow } from '../hooks/hookRows.ts';
import { holdForFailures } from '../ticks/playbookFailureHealth.ts';

const log = createLogger('held-work');

/**
 * Earlier versions switched a schedule off when something was missing three times, or when its runs had failed again and
 * again. Those that the owner still wants are on again; failures go on holding them.
 */
export function takeUpSwitchedOff(): void {
  const { consecutiveDependencyFailureCount, dependencyBlockerReason } = hooks;
  const rows = getDb()
    .select({ hook: hooks, playbook: playbooks, job: { status: jobs.status } })
    .from(hooks)
    .innerJoin(playbooks, eq(playbooks.id, hooks.playbookId))
    .leftJoin(jobs, eq(jobs.playbookId, playbooks.id))
    .where(
      and(
        eq(hooks.active, false),
        eq(hooks.type, 'schedule'),
        or(
          and(isNotNull(dependencyBlockerReason), sql`${consecutiveDependencyFailureCount} >= 3`),
          isNotNull(playbooks.recurrencePausedAt),
        ),
      ),
    )
    .all();
  for (const { hook, playbook, job } of rows) {
    // A job decides alone by its status. Without one, an archived playbook is never wanted, and a
    // hook that is not manual also needs the playbook's trigger to be enabled.
    const isWanted = job
      ? job.status === 'active'
      : playbook.status !== 'archived' && (hook.source === 'manual' || playbook.trigger?.enabled === true);
    if (isWanted) takeUp(hook, playbook);
  }
}

function takeUp(
  hook: HookRow,
  { recurrencePausedAt, consecutiveFailures }: typeof playbooks.$inferSelect,
): void {
  const set = { active: true, consecutiveDependencyFailureCount: 0, dependencyBlockerReason: null };
  // If `holdForFailures` throws, the update is rolled back, so that a failing schedule does not
  // come on without its hold.
  getDb().transaction((tx) => {
    tx.update(hooks).set(set).where(eq(hooks.id, hook.id)).run();
    if (recurrencePausedAt) holdForFailures(hook, consecutiveFailures);
  });
  log.info({ hookId: hook.id }, 'A schedule that an earlier version had switched off is on again');
}
