import { setTimeout as sleep } from 'node:timers/promises';
import { bridgeScripts, RELAY_BINDING, RELAY_WORLD } from '#bridge/index.ts';
import type { AppWindow, PageMessage, WindowOptions } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import type { CDPSession, Connection, Protocol } from './cdp.ts';
import { createMoment } from './createMoment.ts';
import { interceptRequests, type ResponseRules } from './interceptRequests.ts';
import { createPageContents } from './pageContents.ts';
import type { WindowBrowser } from './windowBrowser.ts';
import { answerWindowMessages, changeWindow } from './windowMessages.ts';

const log = createLogger('app-window');

export interface WindowSurroundings {
  rules: ResponseRules;
  deliver: (channel: string, message: PageMessage) => void;
}

/** The browser behind each window, for tests that look at the page itself. */
export const browsers = new WeakMap<AppWindow, WindowBrowser>();

/** Takes over the window that the browser opened at its start: from here on it shows Tavrin. */
export async function openAppWindow(
  browser: WindowBrowser,
  options: WindowOptions,
  { rules, deliver }: WindowSurroundings,
): Promise<AppWindow> {
  const { connection, closed } = browser;
  const { targetId } = browser.page;
  const session = await connection.createSession(browser.page);
  const { developerTools = false } = options;
  const readyToShow = createMoment();
  const drawn = createMoment();
  let loading: string | null = null;
  /** The page that was loaded last. */
  let home: string | null = null;

  /** What the window may show itself has no place outside it. */
  const openElsewhere = (url: string) => {
    if (URL.canParse(url) && !options.allowNavigation(url)) options.openElsewhere(url);
  };
  const driven = createPageContents(session, {
    mainFrameId: targetId,
    destroyed: closed,
    isOwnPage: options.allowNavigation,
    onMessage(channel, payload, senderFrame) {
      if (windowMessages.answer(channel, payload)) return;
      deliver(channel, { sender: contents, senderFrame, payload });
    },
  });
  const { contents } = driven;
  const windowMessages = answerWindowMessages(session, driven, { ...options, openElsewhere });
  refuseOtherWindows(connection, session, { targetId, developerTools, openElsewhere });
  reloadAfterCrash(session);
  session.on('Page.lifecycleEvent', ({ frameId, name }) => {
    if (frameId === targetId && name === 'firstContentfulPaint') drawn.happen();
  });
  contents.onNavigationStart(({ frame: { url } }) => {
    // Nothing asks for these, so nothing could refuse them.
    if (!home || !/^(?:about|blob|data):/.test(url) || options.allowNavigation(url)) return;
    log.warn('Another document took the place of the page, which is loaded again');
    session.send('Page.navigate', { url: home }).catch(() => {});
  });
  answerDialogs(session);

  const scripts = bridgeScripts(options.bridge.values, { developerTools });
  /** The browser's empty page takes its time to answer. Tavrin's is asked for meanwhile, and waits for these. */
  const prepared = Promise.all([
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Runtime.addBinding', { name: RELAY_BINDING, executionContextName: RELAY_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.relay, worldName: RELAY_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
    session.send('Runtime.enable'),
    // Else the page notes where each of its errors arises, and reads its whole script again for the first.
    session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    session.send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(options.title)}` }),
    browser.isHeadless && changeWindow(session, { width: options.width, height: options.height }),
  ]);
  prepared.catch(() => {});
  /** Asked for first, so the page's own request is seen although nobody has waited for the answer. */
  const intercepted = interceptRequests(session, rules, {
    mainFrameId: targetId,
    icon: options.icon,
    pageOrigin: () => URL.parse(loading ?? home ?? '')?.origin ?? 'null',
    async acceptNavigation(url) {
      if (url !== loading && !options.allowNavigation(url)) {
        openElsewhere(url);
        return false;
      }
      await prepared;
      return true;
    },
  });
  intercepted.catch(() => {});

  async function load(url: string) {
    const { origin, href } = new URL(url);
    // Dictation and the menu's Paste are the page's, which is Tavrin's own: there is no site to ask the owner about.
    for (const name of ['microphone', 'clipboard-read']) {
      const permission = { name };
      connection.send('Browser.setPermission', { permission, setting: 'granted', origin }).catch(() => {});
    }
    loading = href;
    const [{ errorText, loaderId }] = await Promise.all([
      session.send('Page.navigate', { url }),
      intercepted,
    ]);
    if (errorText) throw new PageLoadError(url, errorText);
    // An address that differs only in its fragment loads nothing.
    if (!loaderId) return;
    await new Promise<void>((resolve) => {
      session.once('Page.loadEventFired', () => resolve());
      closed.listen(resolve);
    });
    home = href;
    // Going back must not lead to the empty window.
    session.send('Page.resetNavigationHistory').catch(() => {});
  }

  const bringToFront = () => {
    changeWindow(session, { windowState: 'normal' }, ({ windowState }) => windowState === 'minimized')
      .then(() => session.send('Page.bringToFront'))
      .catch(() => {});
  };

  let closing: Promise<void> | undefined;
  async function close() {
    await hearLastWords(session);
    await browser.end();
    closed.happen();
  }

  const window: AppWindow = {
    contents,
    async load(url) {
      try {
        await load(url);
        readyToShow.happen();
      } catch (error) {
        // An owner who closes the window while it loads has not met a failure.
        if (!closed.hasHappened()) throw error;
      } finally {
        loading = null;
      }
    },
    show: bringToFront,
    focus: bringToFront,
    close: () => (closing ??= close()),
    isDestroyed: closed.hasHappened,
    hasCrashed: browser.hasCrashed,
    onReadyToShow: readyToShow.listen,
    onDrawn: drawn.listen,
    onClosed: closed.listen,
    setTitleBarOverlay: ({ color }) => windowMessages.setTitleBarColour(color),
  };
  browsers.set(window, browser);
  return window;
}

/** As the browser tells a page of its end. */
const LAST_WORDS = `new Promise((said) => {
  for (const type of ['beforeunload', 'pagehide']) dispatchEvent(new Event(type, { cancelable: true }));
  setTimeout(said);
})`;
/** For a page that is busy. */
const LAST_WORDS_MS = 1_000;

/** The page keeps what was typed last for a moment. When its browser is ended from here, it has no time to send that. */
async function hearLastWords(session: CDPSession): Promise<void> {
  const said = session.send('Runtime.evaluate', { expression: LAST_WORDS, awaitPromise: true });
  await Promise.race([said.catch(() => {}), sleep(LAST_WORDS_MS, undefined, { ref: false })]);
}

/** The window's page did not load. The message is written for the owner. */
export class PageLoadError extends Error {
  override readonly name = 'PageLoadError';

  constructor(url: string, reason: string) {
    super(`Tavrin's page could not be loaded from ${new URL(url).origin}. Close Tavrin and start it again.`, {
      cause: new Error(reason),
    });
  }
}

interface OwnWindow {
  targetId: string;
  developerTools: boolean;
  openElsewhere: (url: string) => void;
}

/**
 * Keeps the browser to its one window. The bridge catches most links before they open another; this
 * is for the rest: forms, frames, the browser's own shortcuts.
 */
function refuseOtherWindows(
  connection: Connection,
  session: CDPSession,
  { targetId, developerTools, openElsewhere }: OwnWindow,
): void {
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    // What a frame opens by itself would carry away whatever it was shown.
    if (userGesture) openElsewhere(url);
  });
  const refuse = (target: Protocol.Target.TargetInfo) => {
    if (target.type !== 'page' || target.targetId === targetId) return;
    if (developerTools && target.url.startsWith('devtools:')) return;
    connection.send('Target.closeTarget', { targetId: target.targetId }).catch(() => {});
  };
  connection.on('Target.targetCreated', ({ targetInfo }) => refuse(targetInfo));
  // The browser that another start has begun early gives its window to this one, perhaps before anybody looks.
  connection.send('Target.getTargets').then(
    ({ targetInfos }) => targetInfos.forEach(refuse),
    () => {},
  );
}

/** Two crashes within this time are no accident: a page that crashes at once would do so for ever. */
const crashWindowMs = 60_000;

/** Loads the page again after its process crashed. What it asked for keeps running in the main process. */
function reloadAfterCrash(session: CDPSession): void {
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

/** Without a display nobody can answer a dialog of the page, which would wait for ever. */
function answerDialogs(session: CDPSession): void {
  session.on('Page.javascriptDialogOpening', ({ hasBrowserHandler, type }) => {
    if (hasBrowserHandler) return;
    const accept = type === 'alert' || type === 'beforeunload';
    session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
  });
}
