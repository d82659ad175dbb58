import { mkdirSync, mkdtempSync, readlinkSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connection } from '#main/platform/window/cdp.ts';
import { createMoment } from '#main/platform/window/createMoment.ts';
import {
  startWindowBrowser,
  type WindowBrowser,
  type WindowBrowserOptions,
} from '#main/platform/window/windowBrowser.ts';
import { APP_ORIGIN } from '#shared/frameUrls.ts';

let profileDir: string | undefined;
let running: WindowBrowser | undefined;
/** Whose settings the page finds. */
let owner: string | undefined;

/**
 * One browser for the applications that a process starts one after another. Each finds an empty window, and what its
 * page has stored before on the same data folder.
 */
export async function sharedBrowser(options: WindowBrowserOptions): Promise<WindowBrowser> {
  if (!running || running.closed.hasHappened()) {
    // A browser that ended with its window has left in its profile what its page had stored.
    if (!profileDir || owner !== options.profileDir) profileDir = temporaryProfile();
    running = await startWindowBrowser({ ...options, profileDir });
    owner = options.profileDir;
  }
  const browser = running;
  const { connection, transport, page } = browser;
  mkdirSync(options.profileDir, { recursive: true });
  if (owner !== options.profileDir) {
    const storage = await connection.createSession(page);
    await storage.send('Storage.clearDataForOrigin', { origin: APP_ORIGIN, storageTypes: 'all' });
    await storage.detach();
    owner = options.profileDir;
  }

  const hear = transport.onmessage;
  const closed = createMoment();
  browser.closed.listen(closed.happen);
  const { own, release } = borrow(connection);

  async function leave() {
    if (browser.closed.hasHappened()) return;
    const last = await connection.createSession(page);
    last.on(
      'Page.javascriptDialogOpening',
      () => void last.send('Page.handleJavaScriptDialog', { accept: true }),
    );
    await last.send('Page.enable');
    await release();
    transport.onmessage = hear;
    const isEmpty = new Promise((resolve) => last.once('Page.loadEventFired', resolve));
    // The page's own doing, so that it keeps its process, which need not read the same scripts again.
    await last.send('Runtime.evaluate', {
      expression: "sessionStorage.clear(); location.replace('about:blank')",
    });
    await isEmpty;
    await last.detach();
  }
  let left: Promise<void> | undefined;

  return {
    ...browser,
    connection: own,
    closed,
    async end() {
      await (left ??= leave());
      closed.happen();
    },
  };
}

function temporaryProfile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-browser-'));
  // So the runner ends its processes, and waits for half a second only.
  process.once('SIGTERM', () => {
    try {
      const [, browser] = /-(\d+)$/.exec(readlinkSync(join(folder, 'SingletonLock'))) ?? [];
      process.kill(Number(browser), 'SIGKILL');
    } catch {
      // It has ended already, or will once nobody holds its pipe.
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    process.kill(process.pid, 'SIGTERM');
  });
  return folder;
}

/** A connection to be used for a while. `release` ends all that was begun with it. */
function borrow(connection: Connection): { own: Connection; release: () => Promise<unknown> } {
  const endings: (() => unknown)[] = [];
  const members: Partial<Connection> = {
    on(event, handler) {
      endings.push(() => connection.off(event, handler));
      return connection.on(event, handler);
    },
    async createSession(target) {
      const session = await connection.createSession(target);
      endings.push(() => session.detach());
      return session;
    },
    async send(method, ...rest) {
      const answer = await connection.send(method, ...rest);
      if (method === 'Target.attachToBrowserTarget') {
        const { sessionId } = answer as { sessionId: string };
        endings.push(() => connection.send('Target.detachFromTarget', { sessionId }));
      }
      return answer;
    },
  };
  const own = new Proxy(connection, {
    get: (target, name) => Reflect.get(name in members ? members : target, name),
  });
  return { own, release: () => Promise.allSettled(endings.map(async (end) => end())) };
}
