import { application, type Application } from '#main/contracts/application.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { countWorkingRuns } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { KeptWindow } from './keepWindowOpen.ts';

const log = createLogger('app-window');

interface ApplicationParts extends Pick<Application, 'keychainHold'> {
  /** Still opening: its page asks before it has loaded. */
  opening: Promise<KeptWindow>;
  stop: () => Promise<void>;
}

/** Lets every part of Tavrin show its window and end it. */
export function provideApplication({ opening, keychainHold, stop }: ApplicationParts): () => void {
  return provide(application, {
    keychainHold,
    showWindow() {
      // The work behind the window goes on without it.
      opening
        .then((window) => window.show())
        .catch((err: unknown) => {
          log.error({ err }, 'The window could not be opened again');
          void desktop.showErrorBox(
            'The window cannot open',
            err instanceof Error ? err.message : String(err),
          );
        });
    },
    quit({ confirmed }) {
      const workingRuns = confirmed ? 0 : countWorkingRuns();
      if (workingRuns === 0) void stop();
      return { workingRuns };
    },
  });
}
