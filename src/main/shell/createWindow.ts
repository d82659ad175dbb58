/*
 * Derives the window's settings from the environment and opens the application window with them.
 * The choice between a development server and the app's own origin is made once, in
 * `windowSettings`, and then governs the page's address, the navigation allowed and the developer
 * tools. `createWindow` resolves when the page has loaded, and rejects if creating the window or
 * loading fails.
 */
import { appWindows, desktop, type AppWindow } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { APP_ORIGIN } from '#shared/frameUrls.ts';
import { appIcon, isAppDocumentUrl, type AppDocument } from './appDocument.ts';
import { createIPCHandler, type Router } from './channel/index.ts';

const log = createLogger('app-window');

export interface WindowSettings {
  document: AppDocument;
  /** Address of the page: the development server's, or Tavrin's own. */
  pageUrl: string;
  icon: string;
  platform: string;
  /**
   * On unless the variable is exactly `0`, so leaving it unset turns it on.
   */
  onboardingV2: boolean;
  /** What answers the page's calls; they wait for it. */
  router: Router;
}

export function windowSettings(env: NodeJS.ProcessEnv): Omit<WindowSettings, 'router'> {
  const devServerUrl = env.TAVRIN_DEV_SERVER_URL;
  return {
    document: {
      pageOrigin: devServerUrl ? undefined : APP_ORIGIN,
      devServerOrigin: devServerUrl ? new URL(devServerUrl).origin : undefined,
    },
    pageUrl: devServerUrl ?? `${APP_ORIGIN}/`,
    icon: appIcon(),
    platform: process.platform,
    onboardingV2: env.TAVRIN_ONBOARDING_V2 !== '0',
  };
}

/** Opens the application window on its page, with the procedure channel attached. */
export async function createWindow(settings: WindowSettings): Promise<AppWindow> {
  const openInBrowser = (url: string) => {
    if (!isExternalWebUrl(url)) {
      log.warn('Refused to open an address that is not a web address');
      return;
    }
    // Not awaited by the window, so a failure has to be caught here and is only logged.
    desktop.openExternal(url).catch((err: unknown) => log.warn({ err }, 'Could not open a link'));
  };
  const window = await appWindows.create({
    width: 1400,
    height: 900,
    minWidth: 900,
    minHeight: 600,
    title: 'Tavrin',
    icon: settings.icon,
    developerTools: settings.document.devServerOrigin !== undefined,
    bridge: { values: { platform: settings.platform, onboardingV2: settings.onboardingV2 } },
    allowNavigation: (url) => isAppDocumentUrl(url, settings.document),
    openElsewhere: openInBrowser,
  });
  // Registered before loading starts, so that the signal to show the window cannot be missed.
  window.onReadyToShow(() => window.show());
  // Loading is started but not yet awaited: the channel is attached in the meantime, since the
  // page may call while it loads and waits for the answers.
  const loaded = window.load(settings.pageUrl);
  createIPCHandler({ router: settings.router, windows: [window] });
  await loaded;
  return window;
}
