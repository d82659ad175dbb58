import { setImmediate as nextTurn } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('start-up');

/** One thing that start-up does and can do without. */
export interface GuardedStep {
  /** Logged as a warning when the step fails; nothing else is held up. */
  warning: string;
  /** May return what stops it again. */
  run: () => void | (() => void | Promise<void>) | Promise<void | (() => void | Promise<void>)>;
}

/** Runs steps in order, each in its own guard, and returns what stops those that started. */
export async function runGuardedSteps(steps: readonly GuardedStep[]): Promise<() => Promise<void>> {
  const stops: { stop: () => void | Promise<void>; warning: string }[] = [];
  for (const { run, warning } of steps) {
    try {
      const stop = await run();
      if (stop) stops.push({ stop, warning });
      // The window's page is loading meanwhile, and asks this process for its files.
      await nextTurn();
    } catch (err) {
      log.warn({ err }, warning);
    }
  }
  return async () => {
    for (const { stop, warning } of stops.toReversed()) {
      try {
        await stop();
      } catch (err) {
        log.warn({ err }, `While stopping: ${warning}`);
      }
    }
  };
}
