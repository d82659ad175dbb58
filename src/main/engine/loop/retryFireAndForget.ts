/*
 * Runs background work, pauses longer after each failure, and logs the last one instead of
 * throwing.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-follow-up');

const FIRST_DELAY_MS = 5000;

/** For work that a run does not wait for. Never fails. */
export async function retryFireAndForget(
  fn: () => Promise<unknown>,
  label: string,
  maxRetries = 2,
): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      await fn();
      return;
    } catch (err) {
      if (attempt >= maxRetries) {
        log.warn({ err }, `${label} failed after ${attempt + 1} attempts (giving up)`);
        return;
      }
      // By default there are three attempts, 5000 and then 10000 ms apart.
      const delayMs = FIRST_DELAY_MS * 2 ** attempt;
      log.debug({ err }, `${label} failed, retrying in ${delayMs}ms`);
      // Without a ref, a waiting retry doesn't keep the process alive.
      await delay(delayMs, undefined, { ref: false });
    }
  }
}
