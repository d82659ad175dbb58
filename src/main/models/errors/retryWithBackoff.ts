/*
 * Runs an operation up to four times, repeating it only after a ClassifiedError marked retryable
 * and while the signal is not aborted. The caller gets the last failure unchanged.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { ClassifiedError } from './classifyError.ts';

const log = createLogger('model-retry');

/** After the first attempt. */
const MAX_RETRIES = 3;
const FIRST_WAIT_MS = 2000;
const MAX_RETRY_WAIT_MS = 30_000;

/** Repeats what failed for a passing reason. Only for operations that change nothing outside. */
export async function retryWithBackoff<Result>(
  operation: () => Promise<Result>,
  label: string,
  signal?: AbortSignal,
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (err) {
      const retryable = err instanceof ClassifiedError && err.retryable;
      if (!retryable || attempt >= MAX_RETRIES || signal?.aborted) throw err;
      // The wait doubles: 2, 4, then 8 seconds by default. A hint of 10 seconds gives 10, 20, then
      // 30 instead of 40.
      const waitMs = Math.min((err.retryAfterMs ?? FIRST_WAIT_MS) * 2 ** attempt, MAX_RETRY_WAIT_MS);
      log.warn({ err, attempt: attempt + 1, waitMs }, `Retrying ${label}`);
      // An abort during the wait surfaces as the operation's own error, not as an AbortError.
      await wait(waitMs, undefined, { signal }).catch(() => {
        throw err;
      });
    }
  }
}
