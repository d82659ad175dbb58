import { application } from '#main/contracts/application.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { countWorkingRuns } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { KeptWindow } from './keepWindowOpen.ts';

const log = createLogger('app-window');

/** Lets every part of Tavrin show its window and end it. */
export function provideApplication(window: KeptWindow, stop: () => Promise<void>): () => void {
  return provide(application, {
    showWindow() {
      // The work behind the window goes on without it.
      window.show().catch((err: unknown) => {
        log.error({ err }, 'The window could not be opened again');
        void desktop.showErrorBox('The window cannot open', err instanceof Error ? err.message : String(err));
      });
    },
    quit({ confirmed }) {
      const workingRuns = confirmed ? 0 : countWorkingRuns();
      if (workingRuns === 0) {
        void stop();
        // Stopping may take a while, and the owner is done.
        void window.current()?.close();
      }
      return { workingRuns };
    },
  });
}
