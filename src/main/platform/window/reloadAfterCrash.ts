import type { CDPSession } from './cdp.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('app-window');

/** Two crashes within this time are no accident: a page that crashes at once would do so for ever. */
const crashWindowMs = 60_000;

/** Loads the page again after its process crashed. What it asked for keeps running in the main process. */
export function reloadAfterCrash(session: CDPSession): void {
  let lastCrash = -Infinity;
  session.on('Inspector.targetCrashed', () => {
    const isRepeated = performance.now() - lastCrash < crashWindowMs;
    lastCrash = performance.now();
    if (isRepeated) {
      log.error('The page crashed again soon after the last time, and is not loaded again');
      return;
    }
    log.error('The page crashed and is loaded again');
    session.send('Page.reload').catch((err: unknown) => log.error({ err }, 'The page could not be loaded'));
  });
}
