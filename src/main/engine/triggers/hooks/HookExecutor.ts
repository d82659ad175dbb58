import { createHash } from 'node:crypto';
import { and, eq, gte, inArray, isNull, lte } from 'drizzle-orm';
import { getDb, hooks, isOutsideTrouble, timestamp, workflowRuns } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { heldBackMark } from '#main/runtime/index.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { mustWait } from '../holds/hookHolds.ts';
import { forgetMissed } from '../holds/missedSchedules.ts';
import { subjectIdOf } from './eventSubjects.ts';
import { actionOf, runHookAction } from './runHookAction.ts';
import { readHook, type HookRow } from './hookRows.ts';
import type { WebhookReceived } from './inputsOfEvent.ts';
import { matchingHooks } from './matchingHooks.ts';
import { deliverEvents, forgetEvent, keepEvent } from './waitingEvents.ts';

const log = createLogger('hook-executor');

/** A hook starts no more than this within the window, since its work may publish what fires it. The rest waits. */
export const MAX_HOOK_CHAIN_DEPTH = 5;
const CHAIN_WINDOW_MS = 60_000;

const DEFAULT_DEDUP_MS = 10_000;

const FIRE_AGAIN_MS = 60_000;

/** A run in one of these goes on by itself or with an answer. One that was paused may never go on. */
const NON_TERMINAL_RUN_STATUSES: RunStatus[] = ['queued', ...EXECUTING_RUN_STATUSES];

const failures: Partial<Record<DomainEvent['type'], string>> = {
  'webhook.received': 'HookExecutor.triggerHook (webhook) failed',
  'schedule.triggered': 'HookExecutor.triggerHook (schedule) failed',
};

/** What came of a trigger. `nothing_to_do`: the hook's work is done or under way already. */
export type TriggerOutcome = 'started' | 'repeat' | 'too_many' | 'nothing_to_do';

interface Trigger {
  at: number;
  /** Equal for triggers that ask for the same work. */
  identity: string;
}

/** Carries out what hooks stand for when their moment has come. */
export class HookExecutor {
  /** By hook, the triggers that were acted on lately. */
  readonly #triggers = new Map<string, Set<Trigger>>();
  /** Calls that have fired their hook before they were published. */
  readonly #takenCalls = new WeakSet<DomainEvent>();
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
    if (this.#takenCalls.has(event)) return;
    const matching = matchingHooks(event);
    if (matching.length === 0) return;
    log.info({ type: event.type, count: matching.length }, 'HookExecutor matched hooks');
    for (const hook of matching) {
      this.triggerHook(hook, event).catch((err: unknown) => {
        log.error({ err, hookId: hook.id }, failures[event.type] ?? 'HookExecutor.triggerHook failed');
        if (event.type === 'schedule.triggered' && isOutsideTrouble(err)) this.#fireLater(hook);
      });
    }
  }

  /** On a full disk not even that the firing is owed can be written, so it is remembered here until it can begin. */
  #fireLater({ id: hookId }: HookRow): void {
    const again = () =>
      this.#isStarted && this.handleEvent({ type: 'schedule.triggered', hookId, isMadeUp: true });
    setTimeout(again, FIRE_AGAIN_MS).unref();
  }

  /** Fires a webhook for a caller who waits to hear what came of it. Only a call that started work is published. */
  async takeCall(hook: HookRow, call: WebhookReceived): Promise<TriggerOutcome> {
    const outcome = await this.triggerHook(hook, call);
    if (outcome === 'started') {
      this.#takenCalls.add(call);
      eventBus.emit(call);
    }
    return outcome;
  }

  /** Fires one hook, unless this repeats a firing or the hook has started enough already. */
  async triggerHook(hook: HookRow, event: DomainEvent): Promise<TriggerOutcome> {
    const trigger = { at: Date.now(), identity: identityOf(event) };
    const recent = this.#recentTriggers(hook.id);
    const others = [...recent];
    if (
      others.some(({ at, identity }) => identity === trigger.identity && trigger.at - at < dedupWindowMs())
    ) {
      log.debug({ hookId: hook.id, type: event.type }, 'A repeated trigger of a hook was dropped');
      return 'repeat';
    }
    recent.add(trigger);
    let outcome: TriggerOutcome | undefined;
    try {
      outcome = await this.#fire(hook, event, others.length);
      return outcome;
    } finally {
      // A caller who was turned away must be able to try again.
      if (hook.type === 'webhook' && outcome !== 'started') recent.delete(trigger);
    }
  }

  async #fire(hook: HookRow, event: DomainEvent, earlierTriggers: number): Promise<TriggerOutcome> {
    const action = actionOf(hook);
    if (
      action?.type === 'run_playbook' &&
      roomPrograms.isPlaybookOnHold(hook.workspaceId, action.playbookId)
    ) {
      log.info({ hookId: hook.id }, 'A hook starts nothing: its room is paused or archived');
      return 'nothing_to_do';
    }
    // A to-do tells nothing of the hook that made it, and calls that come at once have no runs yet.
    const makesTodo = action?.type === 'create_task';
    const triggers = makesTodo || hook.type === 'webhook' ? earlierTriggers : 0;
    const depth = makesTodo ? triggers : Math.max(triggers, await this.getChainDepth(hook.id));
    if (depth >= MAX_HOOK_CHAIN_DEPTH) {
      const waits = keepEvent(hook, event);
      log.warn({ hookId: hook.id, depth, waits }, 'A hook starts nothing more for now');
      return 'too_many';
    }
    if (hook.type === 'schedule' && hasOpenRun(hook.id)) {
      log.info({ hookId: hook.id }, 'A schedule skips this time: its last run has not ended');
      return 'nothing_to_do';
    }
    if (hook.type === 'schedule' && mustWait(hook.id)) {
      log.info({ hookId: hook.id }, 'A schedule skips this time: it is held');
      return 'nothing_to_do';
    }
    getDb().update(hooks).set({ lastTriggeredAt: timestamp() }).where(eq(hooks.id, hook.id)).run();
    const isStarted = await runHookAction(hook, event, () => keepEvent(hook, event));
    forgetMissed(hook.id);
    if (isStarted) forgetEvent(hook, event);
    return isStarted ? 'started' : 'nothing_to_do';
  }

  /** Starts what could not begin when it happened. */
  deliverWaiting(): Promise<void> {
    return deliverEvents((hook, event) => this.triggerHook(hook, event));
  }

  /** How many runs the hook has started within the last minute. */
  async getChainDepth(hookId: string): Promise<number> {
    if (!readHook(hookId)) return 0;
    const now = Date.now();
    const { triggeredBy, startTime } = workflowRuns;
    return getDb().$count(
      workflowRuns,
      // Later ones are from before the clock was set back, and would block the hook until it has caught up.
      and(
        eq(triggeredBy, hookId),
        gte(startTime, timestamp(now - CHAIN_WINDOW_MS)),
        lte(startTime, timestamp(now)),
      ),
    );
  }

  /** Those of the last minute. */
  #recentTriggers(hookId: string): Set<Trigger> {
    const now = Date.now();
    const recent = this.#triggers.get(hookId) ?? new Set();
    this.#triggers.set(hookId, recent);
    for (const trigger of recent) {
      // Times after now are from before the clock was set back.
      if (trigger.at > now || now - trigger.at >= CHAIN_WINDOW_MS) recent.delete(trigger);
    }
    return recent;
  }
}

export const hookExecutor = new HookExecutor();

/** Calls to a webhook differ by their bodies, other events by what they are about. */
function identityOf(event: DomainEvent | WebhookReceived): string {
  // The firing that it makes up for may have been held a moment ago.
  if (event.type === 'schedule.triggered' && event.isMadeUp) return 'made up';
  if (event.type !== 'webhook.received') return subjectIdOf(event);
  if (!('body' in event)) return '';
  return createHash('sha256')
    .update(event.body ?? '')
    .digest('hex');
}

function dedupWindowMs(): number {
  const lever = Number.parseInt(process.env.HOOK_TRIGGER_DEDUP_MS ?? '', 10);
  return Number.isNaN(lever) ? DEFAULT_DEDUP_MS : Math.max(0, lever);
}

/** Not one that the owner has taken up again for what it had held back: its turn is over, and he may take his time. */
const hasOpenRun = (hookId: string): boolean =>
  getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.triggeredBy, hookId),
        inArray(workflowRuns.status, NON_TERMINAL_RUN_STATUSES),
        isNull(heldBackMark),
      ),
    )
    .get() !== undefined;
