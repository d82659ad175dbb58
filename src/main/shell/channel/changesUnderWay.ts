import { setTimeout as sleep } from 'node:timers/promises';

/** For what waits for something outside, which must not keep Tavrin from ending. */
const LONGEST_WAIT_MS = 3_000;

const underWay = new Set<Promise<unknown>>();

/** Remembers a call that changes something, until it has. */
export function noteChange(change: Promise<unknown>): void {
  const settled = change.then(
    () => {},
    () => {},
  );
  underWay.add(settled);
  void settled.then(() => underWay.delete(settled));
}

/** Resolves once the window's changes are made. What takes longer is given up. */
export async function changesMade(): Promise<void> {
  if (underWay.size === 0) return;
  const limit = new AbortController();
  const tooLong = sleep(LONGEST_WAIT_MS, undefined, { signal: limit.signal }).catch(() => {});
  await Promise.race([Promise.all(underWay), tooLong]);
  limit.abort();
  underWay.clear();
}
