import { existsSync, readFileSync, readlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { WINDOW_CLASS } from '../desktop/windowClass.ts';
import {
  browserArgs,
  startBrowserProcess,
  type BrowserProcess,
  type BrowserProcessOptions,
} from './browserProcess.ts';
import { BrowserStartError } from './browserStartError.ts';
import type { Connection, Protocol } from './cdp.ts';
import { createMoment, type Moment } from './createMoment.ts';
import { forgetStart, takeEarlyBrowser, type BrowserProgram, type BrowserStart } from './EarlyBrowser.ts';
import { isPrepared, prepareProfile } from './prepareProfile.ts';

const log = createLogger('app-window');

/** The browser's lock on a profile: a link that names the computer and the process. */
const LOCK = 'SingletonLock';

/** A browser that shows one window and ends with it. */
export interface WindowBrowser extends Pick<
  BrowserProcess,
  'connection' | 'transport' | 'hasCrashed' | 'end'
> {
  readonly page: Protocol.Target.TargetInfo;
  /** The window is gone: its owner closed it, or the browser died. */
  readonly closed: Moment;
  /** Nobody sees the window, or places it. */
  readonly isHeadless: boolean;
}

/**
 * An empty document. The browser names the window's class after the part before the question mark, and the
 * window too until a page has a title.
 */
const START_ADDRESS = `data:${WINDOW_CLASS}?,`;

export interface WindowBrowserOptions extends BrowserProcessOptions {
  icon?: string | undefined;
}

/** A browser that was started early may have its window yet to open. */
const EARLY_WINDOW_MS = 3_000;

const withWindow = (options: WindowBrowserOptions): WindowBrowserOptions => ({
  ...options,
  args: [`--app=${START_ADDRESS}`, `--class=${WINDOW_CLASS}`, ...options.args],
});

export const windowBrowserStart = (options: WindowBrowserOptions): BrowserStart => ({
  command: options.browserPath,
  args: browserArgs(withWindow(options)),
});

export async function startWindowBrowser(options: WindowBrowserOptions): Promise<WindowBrowser> {
  const { profileDir } = options;
  const browser = takeEarlyBrowser(isPrepared(profileDir) ? windowBrowserStart(options) : null);
  if (browser) {
    try {
      return await openBrowser(options, browser);
    } catch (err) {
      log.warn({ err }, 'The browser that was started early shows no window, so another one starts');
      browser.kill('SIGKILL');
    }
  }
  // Without a pause where none is needed: the browser is to start before all else.
  const isFree = readLock(profileDir) === null || (await waitForProfile(profileDir));
  try {
    forgetStart(profileDir);
    prepareProfile(profileDir);
  } catch (err) {
    // On a full disk the owner needs the window all the more.
    log.warn({ err }, "The settings of the window's browser could not be written");
  }
  try {
    return await openBrowser(options);
  } catch (error) {
    const isInUse = error instanceof BrowserStartError && error.reason === 'profile-in-use';
    // Another start at the same moment has started a browser early, which ends with it.
    if (!isFree || !isInUse || !(await waitForProfile(profileDir))) throw error;
    return openBrowser(options);
  }
}

async function openBrowser(options: WindowBrowserOptions, browser?: BrowserProgram): Promise<WindowBrowser> {
  const opened = Promise.withResolvers<Protocol.Target.TargetInfo>();
  const process = await startBrowserProcess(withWindow(options), {
    browser,
    ask(connection) {
      connection.on('Target.targetCreated', ({ targetInfo }) => {
        if (targetInfo.type === 'page') opened.resolve(targetInfo);
      });
      return connection.send('Target.setDiscoverTargets', { discover: true });
    },
  });
  const { connection } = process;
  const closed = createMoment();
  void process.exited.then(closed.happen);
  const hasNone = () => opened.reject(new BrowserStartError('failed', options.browserPath));
  void process.exited.then(hasNone);
  // Its owner may have closed the window before anybody looked, and on a Mac the browser stays without one.
  if (browser) setTimeout(hasNone, EARLY_WINDOW_MS).unref();
  const page = await opened.promise;
  connection.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId !== page.targetId) return;
    closed.happen();
    // Without its window the browser would stay, and keep the profile to itself.
    void process.end();
  });
  // The page may take its place at any moment.
  if (!options.headless) dressEmptyWindow(connection, page, options.icon).catch(() => {});
  const { transport, hasCrashed, end } = process;
  return { connection, transport, page, closed, isHeadless: options.headless, hasCrashed, end };
}

/**
 * Waits for the browser of a process that was killed, which ends a moment after it, and gives whether it has. A lock
 * with another computer's name was left when this one had that name: the browser would respect it for ever.
 */
async function waitForProfile(profileDir: string, patienceMs = 3_000): Promise<boolean> {
  const deadline = performance.now() + patienceMs;
  while (performance.now() < deadline) {
    const holder = readLock(profileDir);
    if (holder === null) return true;
    const at = holder.lastIndexOf('-');
    if (holder.slice(0, at) !== hostname()) {
      await rm(join(profileDir, LOCK), { force: true });
      return true;
    }
    if (!isRunning(Number(holder.slice(at + 1)))) return true;
    await sleep(50);
  }
  return false;
}

/** At once, because a browser that may start should do so before the rest of Tavrin loads. */
function readLock(profileDir: string): string | null {
  // There it is a file that names nobody, and goes when its browser does.
  if (process.platform === 'win32')
    return existsSync(join(profileDir, 'lockfile')) ? `${hostname()}-${process.pid}` : null;
  try {
    return readlinkSync(join(profileDir, LOCK));
  } catch {
    return null;
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

/** Gives the window Tavrin's name, icon and colours until the page is there. */
async function dressEmptyWindow(connection: Connection, page: Protocol.Target.TargetInfo, icon?: string) {
  const head = `<title>Tavrin</title><meta name="color-scheme" content="light dark">
<style>html{background:#f1f1ed}@media(prefers-color-scheme:dark){html{background:#111815}}</style>
${icon ? `<link rel="icon" href="data:image/png;base64,${readFileSync(icon, 'base64')}">` : ''}`;
  const source = `if (location.protocol === 'data:' && window === top) {
    const dress = () => (document.head.innerHTML = ${JSON.stringify(head)});
    if (document.readyState === 'loading') addEventListener('DOMContentLoaded', dress);
    else dress();
  }`;
  const session = await connection.createSession(page);
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }),
  ]);
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.url !== START_ADDRESS) session.detach().catch(() => {});
  });
}
