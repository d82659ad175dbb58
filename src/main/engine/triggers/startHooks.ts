import { dependencyReceipts } from '#main/contracts/deletedRuns.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { deactivateUndispatchableAutoHooks } from './deactivateUndispatchableAutoHooks.ts';
import { hookExecutor } from './hooks/HookExecutor.ts';
import { markRunDeleted } from './receipts.ts';
import { hookScheduler } from './schedules/HookScheduler.ts';
import { syncPlaybookTrigger } from './syncPlaybookTrigger.ts';

/**
 * Lets events start work: to be called before interrupted runs are taken up.
 * Schedules and webhooks start later, with `hookScheduler` and `webhookServer`, once connections are coming back.
 */
export function startHooks(): () => void {
  const stop = [
    provide(playbookTriggers, { syncPlaybookTrigger }),
    provide(dependencyReceipts, { markRunDeleted }),
    provide(scheduler, hookScheduler),
    hookExecutor.start(),
  ];
  deactivateUndispatchableAutoHooks();
  return () => stop.toReversed().forEach((each) => each());
}
