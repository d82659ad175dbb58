import { join } from 'node:path';
import {
  appWindows,
  desktop,
  keychain,
  pageRenderer,
  type Desktop,
  type Keychain,
} from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { createDesktop } from './desktop/index.ts';
import { openKeychain, type OpenKeychain } from './keychain/index.ts';
import { createPageRenderer } from './pages/index.ts';
import { startAppWindows } from './window/index.ts';

export interface DesktopOptions {
  browserPath: string;
  userDataDir: string;
  /** What tests use in place of the system's own. */
  standIns?: { keychain?: OpenKeychain; desktop?: Partial<Desktop> };
}

/**
 * Starts the window's browser and asks for the keychain; neither is waited for. `secretsReady` settles when
 * the keychain has answered or does not for now.
 */
export function startDesktop({ browserPath, userDataDir, standIns = {} }: DesktopOptions): {
  secretsReady: Promise<void>;
  stop: () => Promise<void>;
} {
  provide(desktop, {
    ...createDesktop({ browserPath, profileFolder: join(userDataDir, 'web-browser') }),
    ...standIns.desktop,
  });
  const windows = startAppWindows({ browserPath, profileDir: join(userDataDir, 'window') });
  provide(appWindows, windows);
  provide(pageRenderer, createPageRenderer(windows.openHiddenPage));
  const secrets = standIns.keychain ?? openKeychain();
  provide<Keychain>(keychain, secrets);
  return {
    secretsReady: secrets.ready,
    async stop() {
      secrets.close();
      await windows.stop();
    },
  };
}
