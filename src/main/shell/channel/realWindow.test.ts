/*
 * Runs the procedure channel against a real headless browser. The router lives in the test process
 * and the page in the browser, so each request and reply crosses the actual bridge. The page
 * gathers replies in a global array, which the test reads back through puppeteer, while the router
 * reports open streams through a counter in this module. Browser, window and page are set up once
 * for the file.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page } from 'puppeteer-core';
import { z } from 'zod';
import { appWindows } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { startAppWindows, type RunningAppWindows } from '#main/platform/window/index.ts';
import { puppeteerPage } from '#main/platform/window/testing.ts';
import { procedure, router } from '#main/router/procedure.ts';
import { APP_ORIGIN } from '#shared/frameUrls.ts';
import type { ProcedureReply } from '#shared/procedureChannel.ts';
import { createIPCHandler } from './index.ts';

let folder: string;
let windows: RunningAppWindows;
let page: Page;
/**
 * Goes up when a `watch` generator starts running and down in its `finally`, so a return to 0
 * shows that the stream was cleaned up, not merely that its replies ceased.
 */
let openStreams = 0;

const testRouter = router({
  rooms: {
    greet: procedure.input(z.object({ name: z.string() })).query(({ input }) => `Hello ${input.name}`),
    watch: procedure.subscription(async function* ({ signal }) {
      openStreams++;
      try {
        for (let item = 0; item < 500; item++) yield item;
        // Keeps the stream open after its 500 items, so that within the test only an abort ends
        // it. The signal makes the sleep reject at once, which leads into the `finally`.
        await sleep(60_000, undefined, { signal });
      } finally {
        openStreams--;
      }
    }),
  },
});

/**
 * A reload runs this script afresh, so `replies` starts empty again and counts begin anew.
 */
const pageSource = `<!doctype html><script>
  globalThis.replies = [];
  procedureLink.onMessage((reply) => replies.push(reply));
  globalThis.ask = (type, path, id, input) => procedureLink.sendMessage({ operation: { type, path, id, input } });
</script>`;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tavrin-channel-'));
  windows = startAppWindows({
    browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium',
    profileDir: folder,
    headless: true,
  });
  provide(appWindows, windows);
  windows.handleScheme('app', () => ({ headers: { 'Content-Type': 'text/html' }, body: pageSource }));
  const window = await windows.create({
    width: 900,
    height: 600,
    minWidth: 900,
    minHeight: 600,
    title: 'Tavrin',
    bridge: { values: {} },
    allowNavigation: (url) => url.startsWith(APP_ORIGIN),
    openElsewhere: () => {},
  });
  createIPCHandler({ router: testRouter, windows: [window] });
  await window.load(`${APP_ORIGIN}/`);
  page = await puppeteerPage(window);
});
afterAll(async () => {
  await windows.stop();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Waits for at least `count` replies but returns all that have arrived, so a surplus reply fails
 * the exact comparisons.
 */
const replies = async (count: number) => {
  await page.waitForFunction(`replies.length >= ${count}`);
  return (await page.evaluate('replies')) as ProcedureReply[];
};

it('answers the page, streams in order and ends the streams of a page that reloads', async () => {
  // Backticks and `${1}` reach the page as plain characters and must come back untouched, which
  // shows that nothing on the way evaluates the text as a template.
  await page.evaluate(`ask('query', 'rooms.greet', 1, { name: '\`Ada\` \${1}' })`);
  expect(await replies(1)).toEqual([{ id: 1, result: { type: 'data', data: 'Hello `Ada` ${1}' } }]);

  await page.evaluate(`ask('subscription', ['rooms', 'watch'], 2)`);
  // 501 is the greeting plus 500 items, and `slice(1)` drops the greeting. The path is an array
  // here and a dotted string above, so both forms are covered.
  const items = (await replies(501)).slice(1).map((reply) => ('result' in reply ? reply.result : reply));
  expect(items).toEqual(Array.from({ length: 500 }, (_, data) => ({ type: 'data', data })));
  expect(openStreams).toBe(1);

  await page.reload();
  // The page's reload and the generator's cleanup are not one step, so the counter is polled
  // instead of read once.
  await vi.waitFor(() => expect(openStreams).toBe(0));
  await page.evaluate(`ask('query', 'rooms.greet', 1, { name: 'again' })`);
  expect(await replies(1)).toEqual([{ id: 1, result: { type: 'data', data: 'Hello again' } }]);
});
