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
import { startAppWindows, type AppWindowsOptions } from './window/index.ts';
import { forgetBrowser, rememberBrowser } from './window/rememberedBrowser.js';

export interface DesktopOptions {
  browserPath: string;
  userDataDir: string;
  icon: string;
  /** What the window's page may load from the network. */
  reachableHosts: readonly string[];
  /** What tests use in place of the system's own. */
  standIns?: {
    keychain?: OpenKeychain;
    desktop?: Partial<Desktop>;
    /** For the window's browser, besides its own. */
    browserSwitches?: readonly string[];
    startBrowser?: AppWindowsOptions['startBrowser'];
  };
}

/**
 * Starts the window's browser and asks for the keychain; neither is waited for. `secrets.ready` settles when
 * the keychain has answered, which may take as long as the owner needs to unlock it.
 */
export function startDesktop({
  browserPath,
  userDataDir,
  icon,
  reachableHosts,
  standIns = {},
}: DesktopOptions): {
  secrets: OpenKeychain;
  stop: () => Promise<void>;
} {
  provide(desktop, {
    ...createDesktop({ browserPath, profileFolder: join(userDataDir, 'web-browser') }),
    ...standIns.desktop,
  });
  const windows = startAppWindows({
    browserPath,
    profileDir: join(userDataDir, 'window'),
    icon,
    reachableHosts,
    extraArgs: standIns.browserSwitches,
    startBrowser: standIns.startBrowser,
    onShown: () => rememberBrowser(userDataDir, browserPath),
    onUnusable: () => forgetBrowser(userDataDir),
  });
  provide(appWindows, windows);
  provide(pageRenderer, createPageRenderer(windows.openHiddenPage));
  const secrets = standIns.keychain ?? openKeychain();
  provide<Keychain>(keychain, secrets);
  return {
    secrets,
    async stop() {
      secrets.close();
      await windows.stop();
    },
  };
}
