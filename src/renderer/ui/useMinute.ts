import { useSyncExternalStore } from 'react';

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

// One clock for the whole window, running only while something shows a time.
function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  timer ??= setInterval(() => listeners.forEach((tell) => tell()), 15_000);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

const currentMinute = () => Math.floor(Date.now() / 60_000) * 60_000;

/** The start of the current minute in epoch milliseconds; draws its caller again when the next one begins. */
export const useMinute = () => useSyncExternalStore(subscribe, currentMinute);

const currentDay = () => new Date().toDateString();

/** Today; draws its caller again when the next day begins, for what leaves the date out on its own day. */
export const useDay = () => useSyncExternalStore(subscribe, currentDay);
