import { and, eq, inArray, isNull, or } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, playbooks } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { takeUpSwitchedOff } from './holds/takeUpSwitchedOff.ts';
import { hookExecutor } from './hooks/HookExecutor.ts';
import { hookScheduler } from './schedules/HookScheduler.ts';
import { syncPlaybookTrigger } from './syncPlaybookTrigger.ts';

/**
 * Lets events start work: to be called before interrupted runs are taken up.
 * Schedules and webhooks start later, with `hookScheduler` and `webhookServer`, once connections are coming back.
 */
export function startHooks(): () => void {
  const stop = [
    provide(playbookTriggers, { syncPlaybookTrigger }),
    provide(scheduler, hookScheduler),
    hookExecutor.start(),
  ];
  takeUpSwitchedOff();
  deactivateUndispatchableAutoHooks();
  return () => stop.toReversed().forEach((each) => each());
}

const log = createLogger('playbook-trigger-sync');

/** Switches off the automatic hooks of playbooks that no agent runs any more; returns how many. */
export function deactivateUndispatchableAutoHooks(): number {
  const stranded = getDb()
    .select({ id: hooks.id })
    .from(hooks)
    .innerJoin(playbooks, eq(playbooks.id, hooks.playbookId))
    .where(
      and(
        eq(hooks.active, true),
        eq(hooks.source, 'playbook_trigger'),
        or(isNull(playbooks.defaultAgentId), eq(playbooks.defaultAgentId, '')),
      ),
    )
    .all();
  if (stranded.length === 0) return 0;
  const hookIds = stranded.map(({ id }) => id);
  getDb().update(hooks).set({ active: false }).where(inArray(hooks.id, hookIds)).run();
  log.warn(
    { count: hookIds.length, hookIds },
    'Deactivated auto-hooks whose playbook has no default agent (boot reconcile)',
  );
  return hookIds.length;
}
