/*
 * Holds back compile requests per session and merges those that arrive close together into one
 * handler call. Each new request takes the waiting one out of the shared map, joins it with its
 * own data and starts the delay afresh. An entry leaves the map by its timer, a flush or a cancel,
 * and goes through the same removal in each case, so no request is handled twice.
 */
import { createLogger } from '#main/log/index.ts';

const log = createLogger('compile-coalescer');

const DEFAULT_DEBOUNCE_MS = 400;

interface CompileRequest {
  sessionId: string;
  /** None: the whole plan. */
  affectedStepIds: readonly string[];
  revision: number;
}

export interface DispatchedCompile extends CompileRequest {
  fullPlan: boolean;
}

type Timer = ReturnType<typeof setTimeout>;

interface CoalescerOptions {
  debounceMs?: number;
  schedule?: (callback: () => void, delayMs: number) => Timer;
  cancelTimer?: (timer: Timer) => void;
}

/** Makes one compile of a burst of requests, once their session has been quiet for a moment. */
export function createCompileCoalescer(
  handler: (request: DispatchedCompile) => void | Promise<void>,
  {
    debounceMs = DEFAULT_DEBOUNCE_MS,
    schedule = (callback, delayMs) => setTimeout(callback, delayMs).unref(),
    cancelTimer = (timer) => clearTimeout(timer),
  }: CoalescerOptions = {},
) {
  const pending = new Map<string, { request: DispatchedCompile; timer: Timer }>();

  /** Before the handler runs, so that a request during a compile leads to another one. */
  function take(sessionId: string): DispatchedCompile | undefined {
    const entry = pending.get(sessionId);
    if (entry) cancelTimer(entry.timer);
    pending.delete(sessionId);
    return entry?.request;
  }

  function fire(sessionId: string): void {
    const request = take(sessionId);
    if (!request) return;
    try {
      // The handler may return nothing or a promise, hence the `?.`. A rejection is logged here
      // and a direct throw below, as a timer has no caller to tell.
      handler(request)?.catch((err: unknown) => log.warn({ err, sessionId }, 'compile handler rejected'));
    } catch (err) {
      log.warn({ err, sessionId }, 'compile handler threw');
    }
  }

  return {
    trigger({ sessionId, affectedStepIds, revision }: CompileRequest): void {
      const earlier = take(sessionId);
      // A full plan is sticky: an empty list followed by `c` gives `['c']` with `fullPlan` true.
      // The revision never drops, so 7 followed by 5 stays 7.
      const request = {
        sessionId,
        affectedStepIds: [...new Set([...(earlier?.affectedStepIds ?? []), ...affectedStepIds])].toSorted(),
        fullPlan: affectedStepIds.length === 0 || (earlier?.fullPlan ?? false),
        revision: Math.max(revision, earlier?.revision ?? revision),
      };
      pending.set(sessionId, { request, timer: schedule(() => fire(sessionId), debounceMs) });
    },

    cancel: (sessionId: string): void => void take(sessionId),

    cancelAll(): void {
      // A Map may lose the current key during iteration without skipping the others.
      for (const sessionId of pending.keys()) take(sessionId);
    },

    async flush(sessionId: string): Promise<void> {
      // Unlike the timer's path, a failure here reaches the caller.
      const request = take(sessionId);
      if (request) await handler(request);
    },

    pendingCount: (): number => pending.size,
  };
}
