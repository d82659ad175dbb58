import { createLogger } from '#main/log/index.ts';
import type { OnlyInstance } from '#main/platform/index.ts';
import { changesMade } from './channel/changesUnderWay.ts';

const log = createLogger('shut-down');

type QuitStep = () => void | Promise<void>;

interface QuitLimit {
  ms: number;
  /** May end the process in a way of its own. */
  onStalled?: () => void;
}

const steps: QuitStep[] = [];
let instance: OnlyInstance | undefined;
let closeWindow: QuitStep | undefined;
let closeData: QuitStep | undefined;
let cleanup: Promise<void> | undefined;
let cleanups = 0;
let limit: QuitLimit | undefined;

/** Adds what must stop before the database closes; the last thing started stops first. */
export function beforeQuit(step: QuitStep): void {
  steps.push(step);
}

/** Closes the window before anything stops: what it says last may need all the rest. */
export function closeAtFirst(close: QuitStep): void {
  closeWindow = close;
}

/** Closes the data once everything that may still write to it has stopped. */
export function closeAtLast(close: QuitStep): void {
  closeData = close;
}

/** From the beginning of quitting a new start waits, and it has the data folder once the database is closed. */
export function releaseWhenQuit(held: OnlyInstance): void {
  instance = held;
}

/** From now on the process ends when the clean-up takes longer than this. */
export function limitQuitting(next: QuitLimit): void {
  limit = next;
}

/** Whether the clean-up is under way. */
export const isQuitting = (): boolean => cleanup !== undefined;

/** Stops everything that was started, then closes the database. However often it is asked for, it runs once. */
export function runQuitCleanup(): Promise<void> {
  cleanup ??= cleanUp().finally(() => {
    cleanup = undefined;
  });
  return cleanup;
}

async function cleanUp(): Promise<void> {
  cleanups += 1;
  const stopWatching = limit && watchForStalledQuit(limit);
  const held = instance;
  instance = undefined;
  const close = closeWindow;
  closeWindow = undefined;
  await attempt(() => held?.stopListening());
  await attempt(() => close?.());
  await attempt(changesMade);
  for (let step = steps.pop(); step; step = steps.pop()) await attempt(step);
  await attempt(() => closeData?.());
  await attempt(() => held?.release());
  stopWatching?.();
}

async function attempt(step: QuitStep): Promise<void> {
  try {
    await step();
  } catch (err) {
    log.error({ err }, 'Something could not be stopped cleanly');
  }
}

/** What start-up waits for. When quitting begins meanwhile, start-up goes no further. */
export async function unlessQuitting<T>(work: Promise<T>): Promise<T> {
  const before = cleanups;
  try {
    return await work;
  } finally {
    if (cleanups !== before) await new Promise<never>(() => {});
  }
}

/**
 * Ends the process when quitting takes too long, unless the returned function is called before. The timer
 * does not keep the process alive by itself.
 */
function watchForStalledQuit({ ms, onStalled }: QuitLimit): () => void {
  const timer = setTimeout(() => {
    log.error({ ms }, 'Quitting stalled; ending the process');
    onStalled?.();
    process.exit(1);
  }, ms).unref();
  return () => clearTimeout(timer);
}
