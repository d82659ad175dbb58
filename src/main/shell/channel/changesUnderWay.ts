import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('procedure-channel');

/** For what waits for something outside, which must not keep Tavrin from ending. */
const LONGEST_WAIT_MS = 3_000;

/** What each of them calls. */
const underWay = new Map<Promise<unknown>, string>();

/** Remembers a call that changes something, until it has. */
export function noteChange(change: Promise<unknown>, path: string): void {
  const settled = change.then(
    () => {},
    () => {},
  );
  underWay.set(settled, path);
  void settled.then(() => underWay.delete(settled));
}

/** Resolves once the window's changes are made. What takes longer is given up. */
export async function changesMade(): Promise<void> {
  if (underWay.size === 0) return;
  const limit = new AbortController();
  const tooLong = sleep(LONGEST_WAIT_MS, undefined, { signal: limit.signal }).catch(() => {});
  await Promise.race([Promise.all(underWay.keys()), tooLong]);
  limit.abort();
  if (underWay.size > 0)
    log.warn({ paths: [...underWay.values()] }, 'These changes took too long to wait for');
  underWay.clear();
}
