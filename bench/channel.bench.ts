/*
 * Measures the channel between the window and the main process: the time of a query, and whether a
 * fast stream makes the page drop frames or lose items. A small router is served to a headless
 * browser window, whose page is a script bundled here around the window's own client. The script
 * leaves its measuring functions on globalThis, and run calls them through puppeteer. Queries are
 * compared with a bare browser round trip and stream frames with idle ones, which makes the
 * results depend less on the speed of the machine.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { build } from 'vite';
import { z } from 'zod';
import { appWindows } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { startAppWindows } from '#main/platform/window/index.ts';
import { puppeteerPage } from '#main/platform/window/testing.ts';
import { procedure, router } from '#main/router/procedure.ts';
import { createIPCHandler } from '#main/shell/channel/index.ts';
import { APP_ORIGIN } from '#shared/frameUrls.ts';
import { median, type Figure } from './measuring.ts';

const ITEMS_PER_SECOND = 2000;
/** Rounds of one second each: what other programs do to a single one does not count. */
const STREAM_ROUNDS = 7;
/**
 * Bare calls and queries alternate in the page, so a slow spell of the machine touches both
 * series.
 */
const CALLS = 1500;

const benchRouter = router({
  bench: {
    echo: procedure.input(z.object({ workspaceId: z.string() })).query(({ input }) => input),
    stream: procedure.subscription(async function* ({ signal }) {
      const start = performance.now();
      // Aborting the signal ends the sleep with an error, so the stream stops when its subscriber
      // goes away.
      for (let sent = 0; sent < ITEMS_PER_SECOND; await sleep(1, undefined, { signal })) {
        // Timers fire late, so the number owed is worked out from the clock. If 10 ms have passed
        // and 15 items are sent, 20 are due and five follow at once. This holds the rate even when
        // a sleep takes longer than 1 ms.
        const due = ((performance.now() - start) / 1000) * ITEMS_PER_SECOND;
        for (; sent < Math.min(due, ITEMS_PER_SECOND); sent++)
          yield { index: sent, text: 'A few words of an answer ' };
      }
    }),
  },
});

/** Runs in the page, with the window's own client. */
const pageScript = `
import { getUntypedClient } from '@trpc/client';
import { createProcedureClient } from '/src/renderer/shell/procedures/index.ts';
const client = getUntypedClient(createProcedureClient());
const input = { workspaceId: 'default' };

async function time(call) {
  const start = performance.now();
  await call();
  return performance.now() - start;
}
const bareCall = () => new Promise((resolve) => {
  globalThis.bareReply = resolve;
  bareBinding(JSON.stringify(input));
});
globalThis.measureCalls = async (rounds) => {
  const times = { bare: [], query: [] };
  for (let round = 0; round < rounds; round++) {
    times.bare.push(await time(bareCall));
    times.query.push(await time(() => client.query('bench.echo', input)));
  }
  return times;
};

async function frames(until) {
  const times = [];
  let last = await new Promise(requestAnimationFrame);
  while (!until()) {
    const now = await new Promise(requestAnimationFrame);
    times.push(now - last);
    last = now;
  }
  return times;
}
globalThis.measureIdle = () => {
  const end = performance.now() + 1000;
  return frames(() => performance.now() > end);
};
globalThis.measureStream = async () => {
  let text = '', inOrder = 0, isOver = false;
  client.subscription('bench.stream', undefined, {
    onData(item) {
      if (item.index === inOrder) inOrder++;
      text = (text + item.text).slice(-2000);
    },
    onComplete: () => (isOver = true),
  });
  const times = await frames(() => {
    document.body.textContent = text;
    return isOver;
  });
  return { times, inOrder };
};
`;

async function buildPage(): Promise<string> {
  const entry = 'channel-bench-page';
  // The bundle stays in memory, and as an IIFE it carries its imports with it, so it can run in a
  // plain script element.
  const result = await build({
    configFile: false,
    logLevel: 'error',
    plugins: [
      {
        name: entry,
        // The entry has no file on disk. The leading \0 is the usual mark of a virtual module,
        // which keeps other plugins from looking for it as a path.
        resolveId: (id) => (id === entry ? `\0${entry}` : undefined),
        load: (id) => (id === `\0${entry}` ? pageScript : undefined),
      },
    ],
    build: { write: false, rolldownOptions: { input: entry, output: { format: 'iife' } } },
  });
  // The result of build can also be a list or a watcher, which have no output. Both then end in
  // the error below.
  const [file] = 'output' in result ? result.output : [];
  if (file?.type !== 'chunk') throw new Error('The page for the measurement was not built');
  return file.code;
}

/** The shortest way from the page to another process and back: a binding, answered by an evaluation. */
async function answerBareCalls(page: Page): Promise<void> {
  const session = await page.createCDPSession();
  // Binding calls are reported as events of the Runtime domain, which arrive once it is enabled.
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: 'bareBinding' });
  // The payload is JSON text and is pasted in as an expression, giving
  // bareReply({"workspaceId":"default"}), which resolves the promise that the page waits on.
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === 'bareBinding')
      void session.send('Runtime.evaluate', { expression: `bareReply(${payload})` });
  });
}

export async function run(): Promise<Figure[]> {
  const profileDir = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
  const windows = startAppWindows({
    browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium',
    profileDir,
    headless: true,
  });
  const takeBack = provide(appWindows, windows);
  try {
    const script = await buildPage();
    const html = { headers: { 'Content-Type': 'text/html; charset=utf-8' } };
    // The app scheme gets this one page for any address, with the script inline, so no files need
    // to be served.
    windows.handleScheme('app', () => ({ ...html, body: `<body></body><script>${script}</script>` }));
    const window = await windows.create({
      width: 1400,
      height: 900,
      minWidth: 900,
      minHeight: 600,
      title: 'Tavrin',
      bridge: { values: {} },
      allowNavigation: (url) => url.startsWith(APP_ORIGIN),
      openElsewhere: () => {},
    });
    createIPCHandler({ router: benchRouter, windows: [window] });
    await window.load(`${APP_ORIGIN}/`);
    const page = await puppeteerPage(window);
    // The binding must exist before measureCalls runs, because the page calls bareBinding in its
    // first round.
    await answerBareCalls(page);
    // These 200 rounds are thrown away, so that compiling and first-time setup do not weigh on the
    // measured ones.
    await page.evaluate('measureCalls(200)');
    const { bare, query } = (await page.evaluate(`measureCalls(${CALLS})`)) as Record<string, number[]>;
    // A frame counts as dropped when it takes half as long again as the usual idle one. At 60
    // frames a second that is about 25 ms.
    const longestFrame = median((await page.evaluate('measureIdle()')) as number[]) * 1.5;
    const dropped: number[] = [];
    let lost = 0;
    for (let round = 0; round < STREAM_ROUNDS; round++) {
      const stream = (await page.evaluate('measureStream()')) as { times: number[]; inOrder: number };
      dropped.push(stream.times.filter((time) => time > longestFrame).length);
      // The page raises inOrder only when the index it expects arrives. If item 7 went missing,
      // the count would stay at 7 and the round would add 1,993, so any loss shows clearly.
      lost += ITEMS_PER_SECOND - stream.inOrder;
    }
    const [bareTime, queryTime] = [median(bare ?? []), median(query ?? [])];
    return [
      { name: 'channel: bare browser round trip', value: bareTime, unit: 'ms' },
      { name: 'channel: query', value: queryTime, unit: 'ms' },
      {
        name: 'channel: query against the bare round trip',
        value: queryTime / bareTime,
        unit: 'times',
        limit: 1.5,
      },
      {
        name: 'channel: frames dropped at 2,000 items a second',
        value: median(dropped),
        unit: 'frames',
        limit: 0,
      },
      { name: 'channel: items lost or out of order', value: lost, unit: 'items', limit: 0 },
    ];
  } finally {
    createIPCHandler({ router: benchRouter });
    takeBack();
    // The browser has to end first, since it keeps its files in the profile folder that is removed
    // next.
    await windows.stop();
    await rm(profileDir, { recursive: true, force: true });
  }
}
