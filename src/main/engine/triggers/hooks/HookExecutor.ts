import { and, eq, gte, inArray } from 'drizzle-orm';
import { getDb, hooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { actionOf, runHookAction } from './runHookAction.ts';
import { readHook, type HookRow } from './hookRows.ts';
import { matchingHooks } from './matchingHooks.ts';

const log = createLogger('hook-executor');

/** A hook whose work publishes what fires it starts no more than this within the window. */
export const MAX_HOOK_CHAIN_DEPTH = 5;
const CHAIN_WINDOW_MS = 60_000;

const DEFAULT_DEDUP_MS = 10_000;

/** A run in one of these goes on by itself or with an answer. One that was paused may never go on. */
const NON_TERMINAL_RUN_STATUSES: RunStatus[] = ['queued', ...EXECUTING_RUN_STATUSES];

const failures: Partial<Record<DomainEvent['type'], string>> = {
  'webhook.received': 'HookExecutor.triggerHook (webhook) failed',
  'schedule.triggered': 'HookExecutor.triggerHook (schedule) failed',
};

/** Carries out what hooks stand for when their moment has come. */
export class HookExecutor {
  /** By hook, the times at which it was triggered lately; the last one is the latest. */
  readonly #triggers = new Map<string, number[]>();
  #isStarted = false;

  /** Listens to every event from now on. */
  start(): () => void {
    const listen = (event: DomainEvent) => this.handleEvent(event);
    if (this.#isStarted) return () => {};
    this.#isStarted = true;
    eventBus.onAny(listen);
    log.info('HookExecutor started');
    return () => {
      eventBus.offAny(listen);
      this.#isStarted = false;
    };
  }

  handleEvent(event: DomainEvent): void {
    const matching = matchingHooks(event);
    if (matching.length === 0) return;
    log.info({ type: event.type, count: matching.length }, 'HookExecutor matched hooks');
    for (const hook of matching) {
      this.triggerHook(hook, event).catch((err: unknown) =>
        log.error({ err, hookId: hook.id }, failures[event.type] ?? 'HookExecutor.triggerHook failed'),
      );
    }
  }

  /** Fires one hook, unless this repeats a firing or the hook has started enough already. */
  async triggerHook(hook: HookRow, event: DomainEvent): Promise<void> {
    const recent = this.#recordTrigger(hook.id);
    if (!recent) {
      log.debug({ hookId: hook.id, type: event.type }, 'A repeated trigger of a hook was dropped');
      return;
    }
    const action = actionOf(hook);
    // A to-do tells nothing of the hook that made it.
    const depth = action?.type === 'create_task' ? recent - 1 : await this.getChainDepth(hook.id);
    if (depth >= MAX_HOOK_CHAIN_DEPTH) {
      log.warn({ hookId: hook.id, depth }, 'A hook starts nothing more for now: it seems to fire itself');
      return;
    }
    if (hook.type === 'schedule' && hasOpenRun(hook.id)) {
      log.info({ hookId: hook.id }, 'A schedule skips this time: its last run has not ended');
      return;
    }
    getDb().update(hooks).set({ lastTriggeredAt: timestamp() }).where(eq(hooks.id, hook.id)).run();
    await runHookAction(hook, event);
  }

  /** How many runs the hook has started within the last minute. */
  async getChainDepth(hookId: string): Promise<number> {
    if (!readHook(hookId)) return 0;
    const since = timestamp(Date.now() - CHAIN_WINDOW_MS);
    return getDb().$count(
      workflowRuns,
      and(eq(workflowRuns.triggeredBy, hookId), gte(workflowRuns.startTime, since)),
    );
  }

  /** How often the hook was triggered within the last minute, this time included; 0 for a repeat. */
  #recordTrigger(hookId: string): number {
    const now = Date.now();
    // Times after now are from before the clock was set back.
    const times = (this.#triggers.get(hookId) ?? []).filter((at) => at <= now && now - at < CHAIN_WINDOW_MS);
    const last = times.at(-1);
    if (last !== undefined && now - last < dedupWindowMs()) return 0;
    this.#triggers.set(hookId, [...times, now]);
    return times.length + 1;
  }
}

export const hookExecutor = new HookExecutor();

function dedupWindowMs(): number {
  const lever = Number.parseInt(process.env.HOOK_TRIGGER_DEDUP_MS ?? '', 10);
  return Number.isNaN(lever) ? DEFAULT_DEDUP_MS : Math.max(0, lever);
}

const hasOpenRun = (hookId: string): boolean =>
  getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(and(eq(workflowRuns.triggeredBy, hookId), inArray(workflowRuns.status, NON_TERMINAL_RUN_STATUSES)))
    .get() !== undefined;
