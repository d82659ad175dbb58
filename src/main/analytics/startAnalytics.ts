import { setTimeout } from 'node:timers/promises';
import { initSession } from './recorder.ts';
import { syncIfConsented } from './syncIfConsented.ts';

const FIRST_SYNC_MS = 60_000;
const SYNC_INTERVAL_MS = 6 * 60 * 60 * 1000;

/** Begins this start's session and uploads from time to time, one upload after the other. */
export function startAnalytics(): () => void {
  initSession();
  return startSync();
}

function startSync(): () => void {
  const stopped = new AbortController();
  const { signal } = stopped;
  const syncForever = async () => {
    await setTimeout(FIRST_SYNC_MS, undefined, { signal, ref: false });
    for (;;) {
      await syncIfConsented(signal);
      await setTimeout(SYNC_INTERVAL_MS, undefined, { signal, ref: false });
    }
  };
  // Only stopping ends it.
  syncForever().catch(() => {});
  return () => stopped.abort();
}
