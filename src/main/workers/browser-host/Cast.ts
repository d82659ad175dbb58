import type { CDPSession, Page } from 'playwright-core';
import { BROWSER_VIEWPORT, type BrowserFrame } from '#shared/browser/index.ts';
import { log, within } from './helpers.ts';

const MIN_FRAME_GAP_MS = 95;
const STEP_TIMEOUT_MS = 5_000;
export const JPEG_QUALITY = 60;

type Picture = Omit<BrowserFrame, 'seq'>;

/** Sends pictures of one page, and only while somebody watches. */
export class Cast {
  viewerOpen = false;
  private readonly send: (frame: BrowserFrame) => void;
  private page: Page | undefined;
  private current: { page: Page; session: CDPSession } | undefined;
  private changes = Promise.resolve();
  private frameSeq = 0;
  private lastForward = 0;

  constructor(send: (frame: BrowserFrame) => void) {
    this.send = send;
  }

  setViewer(open: boolean): void {
    this.viewerOpen = open;
    // Whoever comes back gets a picture anew, even when the page stands still.
    if (!open) this.inTurn(() => this.stopCastNow());
    this.follow(this.page);
  }

  follow(page: Page | undefined): void {
    this.page = page;
    this.inTurn(async () => {
      const wanted = this.viewerOpen && !this.page?.isClosed() ? this.page : undefined;
      if (wanted === this.current?.page) return;
      await this.stopCastNow();
      if (wanted) await this.startCastNow(wanted);
    });
  }

  private inTurn(change: () => Promise<void>): void {
    this.changes = this.changes.then(change).catch((error: unknown) => log('the screencast failed', error));
  }

  private async stopCastNow(): Promise<void> {
    const session = this.current?.session;
    this.current = undefined;
    // Detaching ends its screencast.
    if (session) await within(STEP_TIMEOUT_MS, session.detach(), null);
  }

  private async startCastNow(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    this.current = { page, session };
    const { width, height } = BROWSER_VIEWPORT;

    // Several frames are under way at once. Only the newest goes on, and the late receipts slow the browser down.
    const receipts: number[] = [];
    let newest: Picture | undefined;
    const passOn = () => {
      if (newest) this.forward(session, newest);
      for (const sessionId of receipts.splice(0)) {
        session.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      }
    };
    session.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      newest = {
        data,
        width: Math.round(metadata.deviceWidth) || width,
        height: Math.round(metadata.deviceHeight) || height,
      };
      const waitMs = Math.max(0, this.lastForward + MIN_FRAME_GAP_MS - performance.now());
      if (receipts.push(sessionId) === 1) setTimeout(passOn, waitMs);
    });

    const sendSnapshot = async () => {
      const { data } = await session.send('Page.captureScreenshot', {
        format: 'jpeg',
        quality: JPEG_QUALITY,
      });
      if (!newest) this.forward(session, { data, ...(page.viewportSize() ?? BROWSER_VIEWPORT) });
    };
    // Not waited for: a page with a dialog answers only later, and must not hold up the move to another.
    session
      .send('Page.startScreencast', {
        format: 'jpeg',
        quality: JPEG_QUALITY,
        maxWidth: width,
        maxHeight: height,
      })
      .then(() => within(STEP_TIMEOUT_MS, sendSnapshot(), null))
      .catch((error: unknown) => this.current?.session === session && log('the screencast failed', error));
  }

  private forward(session: CDPSession, picture: Picture): void {
    if (session !== this.current?.session || !this.viewerOpen) return;
    this.lastForward = performance.now();
    this.send({ seq: ++this.frameSeq, ...picture });
  }
}
