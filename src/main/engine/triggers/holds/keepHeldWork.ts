/*
 * Registers a check for each of six causes of a hold, then looks at the held work every minute and
 * whenever a connection comes up. A look clears the holds of hooks that are not active, has ended
 * holds released and has waiting events delivered. The `work.released` event leads to `goOn`,
 * which either resumes a paused run or emits one schedule firing. The function returned undoes the
 * timer, the listeners and the checks.
 */
import { and, desc, eq, inArray, notInArray } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb, heldWork, hooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { eventBus, knowHoldCause, releaseEndedHolds, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { answersAgain, withinBudget } from '#main/models/index.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { lastCompleteRun } from '../../checks/lastCompleteRun.ts';
import { AUTH_PAUSE_REASON } from '../../loop/finishRun.ts';
import { readHook, type HookRow } from '../hooks/hookRows.ts';
import { hookExecutor } from '../hooks/HookExecutor.ts';
import { causeToWait } from '../hooks/runHookAction.ts';
import { lastDue } from './hookHolds.ts';
import { hasRunSince, isRunSince } from './missedSchedules.ts';

const log = createLogger('held-work');

const LOOK_EVERY_MS = 60_000;

/**
 * Has all held work go on when its cause has gone, for as long as Tavrin runs: to be called once the connections are
 * coming back. Schedules make up for what they have missed, once.
 */
export function keepHeldWork(): () => void {
  const forget = [
    knowHoldCause('connection', ({ causeId }) => isConnected(causeId)),
    knowHoldCause('service', ({ causeId }) => !mcpBridge.isServiceAway(causeId)),
    knowHoldCause('budget', ({ workspaceId }) => withinBudget(workspaceId)),
    knowHoldCause('model', ({ causeId }) => answersAgain(causeId)),
    knowHoldCause('missing', ({ kind, workId }) => kind === 'hook' && isComplete(workId)),
    knowHoldCause('missed', hasRunSince),
  ];
  // Nothing is looked at right away: the first look comes after a minute or with the first
  // `connection.connected`. `unref` lets the process exit although the timer is still set.
  const timer = setInterval(look, LOOK_EVERY_MS).unref();
  eventBus.on('connection.connected', look);
  eventBus.on('work.released', goOn);
  return () => {
    clearInterval(timer);
    eventBus.off('connection.connected', look);
    eventBus.off('work.released', goOn);
    forget.forEach((each) => each());
  };
}

function look(): void {
  // `look` runs from a timer and an event listener, where no caller could handle an error. The
  // promise of `deliverWaiting` is not awaited, so it needs a `catch` of its own.
  try {
    // Not run by itself but set into the delete as a subquery. Holds of deleted hooks go too, as
    // their ids are not in it.
    const active = getDb().select({ id: hooks.id }).from(hooks).where(eq(hooks.active, true));
    getDb()
      .delete(heldWork)
      .where(and(eq(heldWork.kind, 'hook'), notInArray(heldWork.workId, active)))
      .run();
    releaseEndedHolds();
    hookExecutor
      .deliverWaiting()
      .catch((err: unknown) => log.error({ err }, 'What waits could not be started'));
  } catch (err) {
    log.error({ err }, 'Held work could not be looked at');
  }
}

const isConnected = (id: string): boolean =>
  getDb().select({ status: connections.status }).from(connections).where(eq(connections.id, id)).get()
    ?.status === 'connected';

/**
 * A hook that no longer exists counts as complete, so that its hold can end.
 */
function isComplete(hookId: string): boolean {
  const hook = readHook(hookId);
  return !hook || !causeToWait(hook);
}

/** A run that waits for the sign-in goes on; else the schedule fires, if it has been due since. */
function goOn({ kind, workId: hookId, since }: DomainEvent<'work.released'>): void {
  const hook = kind === 'hook' ? readHook(hookId) : undefined;
  if (!hook?.active || hook.type !== 'schedule') return;
  const waiting = getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.triggeredBy, hookId),
        eq(workflowRuns.status, 'paused'),
        eq(workflowRuns.error, AUTH_PAUSE_REASON),
      ),
    )
    .orderBy(desc(workflowRuns.startTime))
    .limit(1)
    .get();
  // Resuming takes the place of a firing, so one release never leads to both.
  if (waiting) return executionEngine.resumeRun(waiting.id);
  const due = lastDue(hook);
  // Held since 08:00, due at 09:00 and released at 10:00, it fires, unless a run since 09:00 is
  // active or complete. Had it last been due at 07:00, nothing would fire. Only the latest due
  // time counts, so several lost firings are made up for by one.
  if (due !== undefined && due >= Date.parse(since) && !isDoneSince(hook, due))
    eventBus.emit({ type: 'schedule.triggered', hookId, isMadeUp: true });
}

/** The owner may have run the workflow himself as soon as it could. */
const isDoneSince = (hook: HookRow, due: number): boolean =>
  isRunSince(hook, timestamp(due), inArray(workflowRuns.status, [...ACTIVE_RUN_STATUSES])) ||
  Date.parse(lastCompleteRun(hook.playbookId ?? '')?.startTime ?? '') >= due;
