import type { AppWindow, AppWindows, PageMessage } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { hasDisplay } from '../desktop/hasDisplay.ts';
import { BrowserStartError } from './browserStartError.ts';
import { noteStart } from './EarlyBrowser.ts';
import { createListeners, type Listeners } from './createListeners.ts';
import { answerDesktopRequests } from './desktopRequests.ts';
import { createHiddenPages, type HiddenPage } from './hiddenPages.ts';
import type { ResponseRules } from './interceptRequests.ts';
import { openAppWindow } from './openAppWindow.ts';
import { startWindowBrowser, windowBrowserStart, type WindowBrowser } from './windowBrowser.ts';

const log = createLogger('app-window');

export interface AppWindowsOptions {
  browserPath: string;
  /** Folder of a browser profile that only Tavrin uses. */
  profileDir: string;
  /** Without a window that anybody sees; the default where there is no display. */
  headless?: boolean;
  /** What the page may load from the network; no other host can be reached. */
  reachableHosts?: readonly string[];
  /** File with the icon that the window has before its page is there. */
  icon?: string;
  extraArgs?: readonly string[];
  /** In place of a browser of its own for each window. */
  startBrowser?: typeof startWindowBrowser;
  /** Called whenever the browser has brought up a window. */
  onShown?: () => void;
  /** Called when the browser cannot bring one up, for a reason of its own. */
  onUnusable?: () => void;
}

export interface RunningAppWindows extends AppWindows {
  openHiddenPage(this: void): Promise<HiddenPage>;
  stop(): Promise<void>;
}

/**
 * Starts the browser that shows Tavrin's window. It starts at once, so that it is there when the window
 * is asked for. There is one window at a time; a later one starts the browser again.
 */
export function startAppWindows(options: AppWindowsOptions): RunningAppWindows {
  const {
    browserPath,
    profileDir,
    reachableHosts,
    icon,
    headless = !hasDisplay(),
    extraArgs: args = [],
    startBrowser: startOwnBrowser = startWindowBrowser,
    onShown = () => {},
    onUnusable = () => {},
  } = options;
  const rules: ResponseRules = { handlers: new Map(), headersFor: () => ({}) };
  const channels = new Map<string, Listeners<PageMessage>>();
  const hiddenPages = createHiddenPages({ browserPath });
  let open: AppWindow | null = null;

  if (headless) log.info('Tavrin works without a visible window');
  const browserOptions = { browserPath, profileDir, headless, reachableHosts, icon, args };
  // As it is now: what is found out meanwhile about this computer is tried anew by the next start.
  const start = windowBrowserStart(browserOptions);
  async function startBrowser(): Promise<WindowBrowser> {
    try {
      return await startOwnBrowser(browserOptions);
    } catch (error) {
      if (error instanceof BrowserStartError && error.isBrowsersOwn) onUnusable();
      throw error;
    }
  }
  let browser: Promise<WindowBrowser> | null = startBrowser();
  // Whoever asks for the window is told why there is none.
  browser.catch(() => {});

  async function runningBrowser(): Promise<WindowBrowser> {
    browser ??= startBrowser();
    try {
      const running = await browser;
      if (!running.closed.hasHappened()) return running;
      await running.end();
      browser = startBrowser();
      return await browser;
    } catch (error) {
      browser = null;
      throw error;
    }
  }

  const windows: RunningAppWindows = {
    async create(windowOptions) {
      if (open && !open.isDestroyed()) throw new Error('The window is open already');
      open = await openAppWindow(await runningBrowser(), windowOptions, {
        rules,
        deliver: (channel, message) => channels.get(channel)?.call(message),
      });
      onShown();
      return open;
    },
    all: () => (open && !open.isDestroyed() ? [open] : []),
    onMessage(channel, listener) {
      const listeners = channels.get(channel) ?? createListeners();
      channels.set(channel, listeners);
      return listeners.add(listener);
    },
    handleScheme(scheme, handler) {
      rules.handlers.set(scheme, handler);
      return () => {
        if (rules.handlers.get(scheme) === handler) rules.handlers.delete(scheme);
      };
    },
    setResponseHeaders(headersFor) {
      rules.headersFor = headersFor;
    },
    openHiddenPage: hiddenPages.openHiddenPage,
    async stop() {
      const running = await browser?.catch(() => null);
      await Promise.all([running?.end(), hiddenPages.stop()]);
      if (running) noteStart(profileDir, start);
    },
  };
  answerDesktopRequests(windows);
  return windows;
}
