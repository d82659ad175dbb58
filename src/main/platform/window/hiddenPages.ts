import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PdfOptions } from '#main/contracts/desktop.ts';
import { startBrowserProcess, type BrowserProcess } from './browserProcess.ts';
import type { CDPSession } from './cdp.ts';

/** A page that nobody sees. Its content runs no script and reaches no network and no file. */
export interface HiddenPage {
  /** Resolves when the images and fonts of the content are there. */
  setHtml(html: string): Promise<void>;
  pdf(options?: PdfOptions): Promise<Uint8Array>;
  png(options: { width: number; height: number; scale?: number }): Promise<Uint8Array>;
  close(): Promise<void>;
}

export interface HiddenPages {
  openHiddenPage(this: void): Promise<HiddenPage>;
  stop(this: void): Promise<void>;
}

/** A report's photos stand in its HTML, and the browser ends when it gets more than 100 MB in one message. */
const PIECE_CHARS = 4_000_000;

const paperSizes = { A4: [8.27, 11.69], Letter: [8.5, 11] } as const;

/**
 * Pages in a headless browser of their own: a browser with a window can neither print a page that has
 * none nor survive the owner closing it. It starts with the first page and ends when none was open for
 * a while.
 */
export function createHiddenPages({
  browserPath,
  idleMs = 30_000,
}: {
  browserPath: string;
  idleMs?: number;
}): HiddenPages {
  let running: Promise<BrowserProcess> | undefined;
  let openPages = 0;
  let idle: NodeJS.Timeout | undefined;

  async function stop() {
    clearTimeout(idle);
    const ending = running;
    running = undefined;
    const browser = await ending?.catch(() => undefined);
    await browser?.end();
  }

  return {
    async openHiddenPage() {
      clearTimeout(idle);
      openPages += 1;
      const release = () => {
        openPages -= 1;
        if (openPages === 0) idle = setTimeout(() => void stop(), idleMs).unref();
      };
      const own = (running ??= startHiddenBrowser(browserPath));
      const forget = () => {
        if (running === own) running = undefined;
      };
      try {
        const browser = await own;
        void browser.exited.then(forget);
        return await openPage(browser, release);
      } catch (error) {
        forget();
        release();
        throw error;
      }
    },
    stop,
  };
}

async function startHiddenBrowser(browserPath: string): Promise<BrowserProcess> {
  const profileDir = await mkdtemp(join(tmpdir(), 'tavrin-pages-'));
  const removeProfile = () => rm(profileDir, { recursive: true, force: true, maxRetries: 5 });
  try {
    const browser = await startBrowserProcess({
      browserPath,
      profileDir,
      headless: true,
      args: ['--no-startup-window'],
    });
    const exited = browser.exited.then(removeProfile);
    return { ...browser, exited, end: () => browser.end().then(() => exited) };
  } catch (error) {
    await removeProfile();
    throw error;
  }
}

/** The first load event heard may still be that of the blank page. */
async function untilComplete(session: CDPSession): Promise<void> {
  for (;;) {
    const loaded = new Promise((resolve) => session.once('Page.loadEventFired', resolve));
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.readyState' });
    if (result.value === 'complete') return;
    await loaded;
  }
}

async function openPage({ connection }: BrowserProcess, onClose: () => void): Promise<HiddenPage> {
  const { targetId } = await connection.send('Target.createTarget', { url: 'about:blank' });
  const session = await connection.createSession({ targetId } as Parameters<
    typeof connection.createSession
  >[0]);
  session.on('Fetch.requestPaused', ({ requestId }) => {
    // Any other reason would put an error page in place of content that wants to lead elsewhere.
    session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {});
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Emulation.setScriptExecutionDisabled', { value: true }),
    session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  let isOpen = true;

  return {
    async setHtml(html) {
      await session.send('Runtime.evaluate', { expression: 'void document.open()' });
      for (let at = 0; at < html.length; at += PIECE_CHARS) {
        const piece = JSON.stringify(html.slice(at, at + PIECE_CHARS));
        await session.send('Runtime.evaluate', { expression: `document.write(${piece})` });
      }
      await session.send('Runtime.evaluate', { expression: 'document.close()' });
      await untilComplete(session);
      await session.send('Runtime.evaluate', {
        expression: 'document.fonts.ready.then(() => {})',
        awaitPromise: true,
      });
    },
    async pdf({ landscape = false, format = 'A4', margin, headerHtml, footerHtml } = {}) {
      const [paperWidth, paperHeight] =
        typeof format === 'string' ? paperSizes[format] : [format.width, format.height];
      const { data } = await session.send('Page.printToPDF', {
        landscape,
        paperWidth,
        paperHeight,
        printBackground: true,
        displayHeaderFooter: headerHtml !== undefined || footerHtml !== undefined,
        // An empty template would print the browser's own header or footer.
        headerTemplate: headerHtml || '<span></span>',
        footerTemplate: footerHtml || '<span></span>',
        ...(margin && {
          marginTop: margin.top,
          marginRight: margin.right,
          marginBottom: margin.bottom,
          marginLeft: margin.left,
        }),
      });
      return Buffer.from(data, 'base64');
    },
    async png({ width, height, scale = 1 }) {
      await session.send('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: scale,
        mobile: false,
      });
      const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    async close() {
      if (!isOpen) return;
      isOpen = false;
      // The page may have gone with its browser.
      await connection.send('Target.closeTarget', { targetId }).catch(() => {});
      onClose();
    },
  };
}
