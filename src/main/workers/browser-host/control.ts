/*
 * Turns control messages from the channel into calls on the shared browser and sends each outcome
 * back under the id of its request. A message is looked up in a table of operations, and what the
 * operation returns or throws becomes the answer. Input, text and screenshots go to the page that
 * is shown, while describing and pointing go to the tab of the tools, which may be another. The
 * operations share one abort controller, through which a later request can stop a replay.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import {
  browserCursorGlideMs,
  isElementRef,
  type ChannelMux,
  type ControlRequest,
  type HostOp,
  type HostPayload,
  type HostResult,
} from '#shared/browser/index.ts';
import type { AgentBrowser } from './AgentBrowser.ts';
import { JPEG_QUALITY } from './Cast.ts';
import { firstLine, within } from './helpers.ts';
import { handleInput } from './pointer.ts';
import { byRef, describeFocus, describeRef, hasBlocker, readSettledText } from './readPage.ts';
import { replay } from './replay.ts';

const POINT_TIMEOUT_MS = 1_500;
const MAX_PAUSE_MS = 3_000;
const SCREENSHOT_TIMEOUT_MS = 10_000;

const DIALOG_OPEN = 'The page shows a dialog that the live view cannot. Hand back, and the agent answers it.';

type Operations = { [Op in HostOp]: (payload: HostPayload<Op>) => HostResult<Op> | Promise<HostResult<Op>> };

/** Answers each request of the main process once. Several may be under way. */
export function serveControl(mux: ChannelMux, browser: AgentBrowser, shutdown: () => void): void {
  const operations = operationsOf(browser, shutdown);
  const answer = async ({ id, op, payload }: ControlRequest) => {
    try {
      // The name comes from a message, so only own keys count: "toString" would otherwise find an
      // inherited function.
      if (!Object.hasOwn(operations, op)) throw new Error(`Unknown control request: ${op}`);
      mux.send('ctl', { id, ok: true, result: await operations[op as HostOp](payload as never) });
    } catch (error) {
      mux.send('ctl', { id, ok: false, error: firstLine(error) });
    }
  };
  // Messages without an op are passed over. The promise can be dropped because answer turns a
  // failed operation into a reply.
  mux.on('ctl', (request) => void ('op' in request && answer(request)));
}

function operationsOf(browser: AgentBrowser, shutdown: () => void): Operations {
  // Each replay puts a new controller here, since an aborted one stays aborted. A stop thus
  // reaches only the latest replay, and before the first it has no effect.
  let replaying = new AbortController();
  const readablePage = (): Page => {
    const page = browser.activePage;
    if (!page) throw new Error('There is no page open');
    if (browser.showsDialog(page)) throw new Error(DIALOG_OPEN);
    return page;
  };
  return {
    view({ open }) {
      browser.cast.setViewer(open);
      return null;
    },
    async input({ event }) {
      // Without a page the input is dropped silently, but an open dialog makes readablePage throw,
      // so that the person is told.
      if (browser.activePage) await handleInput(readablePage(), event);
      return null;
    },
    async status() {
      const page = browser.activePage;
      const pageTitle = page ? await browser.titleOf(page) : null;
      return { running: browser.isRunning, pageUrl: page?.url() ?? null, pageTitle };
    },
    pageText: () => readSettledText(readablePage()),
    async screenshot({ path }) {
      await readablePage().screenshot({
        path,
        type: 'jpeg',
        quality: JPEG_QUALITY,
        timeout: SCREENSHOT_TIMEOUT_MS,
      });
      return null;
    },
    replay(request) {
      replaying = new AbortController();
      return replay(browser, request, replaying.signal);
    },
    stopReplay() {
      replaying.abort();
      return null;
    },
    // A failure on the way, such as a timeout while scrolling, counts as not moved and does not
    // become an error.
    pointTo: async ({ ref, pauseMs }) => ({ moved: await pointTo(browser, ref, pauseMs).catch(() => false) }),
    pages: () => browser.openPages(),
    shownHosts: () => browser.shownHosts(),
    describe(request) {
      const page = browser.toolPage();
      if (!page || browser.showsDialog(page)) return null;
      if ('focus' in request) return describeFocus(page);
      return isElementRef(request.ref) ? describeRef(page, request.ref) : null;
    },
    async handOffCheck() {
      const page = browser.activePage;
      return page ? { url: page.url(), blocker: await hasBlocker(page) } : { url: null, blocker: false };
    },
    shutdown() {
      // After the answer has gone.
      setImmediate(shutdown);
      return null;
    },
  };
}

/** Moves the real mouse, which the pointer script reports, and waits until the window's cursor has followed. */
async function pointTo(browser: AgentBrowser, ref: string, pauseMs: number): Promise<boolean> {
  const page = browser.toolPage();
  if (!browser.cast.viewerOpen || !page || browser.showsDialog(page) || !isElementRef(ref)) return false;
  const element = byRef(page, ref);
  await element.scrollIntoViewIfNeeded({ timeout: POINT_TIMEOUT_MS });
  const box = await element.boundingBox({ timeout: POINT_TIMEOUT_MS });
  if (!box) return false;
  // The middle of the box: x 100 with a width of 40 gives 120.
  const target = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  // Worked out before the move, because the pointer report that the move sets off overwrites
  // lastPointer with the new place.
  const glideMs = browserCursorGlideMs(browser.lastPointer, target);
  await within(POINT_TIMEOUT_MS, page.mouse.move(target.x, target.y), null);
  // The requested pause is held between 0 and 3000 ms: 5000 becomes 3000 and -20 becomes 0. The
  // glide is added on top.
  await sleep(glideMs + Math.min(Math.max(pauseMs, 0), MAX_PAUSE_MS));
  return true;
}
