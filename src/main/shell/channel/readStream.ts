import { setImmediate as nextTurn } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('procedure-channel');

/** How long a stream that is never short of items may keep the main process to itself, in milliseconds. */
const LONGEST_TURN = 8;

/**
 * Hands on every item of a stream. Aborting ends the stream at once, so that it can clean up, and
 * nothing is handed on afterwards.
 */
export async function readStream(
  stream: AsyncIterable<unknown>,
  onItem: (item: unknown) => void,
  signal: AbortSignal,
): Promise<void> {
  const iterator = stream[Symbol.asyncIterator]();
  const close = () => {
    const closed = (async () => iterator.return?.())();
    closed.catch((err: unknown) => log.warn({ err }, 'A stream failed to clean up'));
  };
  if (signal.aborted) return close();
  signal.addEventListener('abort', close, { once: true });
  let turnStart = performance.now();
  try {
    for (;;) {
      const next = await iterator.next();
      if (next.done || signal.aborted) return;
      onItem(next.value);
      if (performance.now() - turnStart < LONGEST_TURN) continue;
      await nextTurn();
      turnStart = performance.now();
    }
  } catch (err) {
    close();
    throw err;
  } finally {
    signal.removeEventListener('abort', close);
  }
}
