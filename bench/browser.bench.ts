import { setTimeout as sleep } from 'node:timers/promises';
import { installFromCatalog, mcpBridge } from '#main/connections/index.ts';
import type { BrowserFrame } from '#shared/browser/index.ts';
import type { ProcedureLink } from '#shared/procedureChannel.ts';
import { startShop } from '#tests/support/standIns/shop.ts';
import { testApp } from '#tests/support/testApp.ts';
import { median, type Figure } from './measuring.ts';

const WATCH_MS = 5_000;

/** Repaints all the time, with enough noise for about 100 KB a frame. */
const BUSY_PAGE = `<canvas width="480" height="275"></canvas><script>
  const pen = document.querySelector('canvas').getContext('2d');
  const noise = pen.createImageData(480, 275);
  setInterval(() => {
    for (let i = 0; i < noise.data.length; i++) noise.data[i] = i % 4 === 3 ? 255 : Math.random() * 256;
    pen.putImageData(noise, 0, 0);
  }, 40);
</script>`;

/** Runs in the window. Resolves with the sizes of the frames that arrived. */
function watch(connectionId: string, ms: number): Promise<number[]> {
  // Puppeteer sends this function to the page as text, so it can use its parameters and the page's
  // globals, but nothing from this module.
  const { procedureLink } = globalThis as unknown as { procedureLink: ProcedureLink };
  const sizes: number[] = [];
  procedureLink.onMessage((reply) => {
    const { id, result } = reply as { id: unknown; result?: { data?: BrowserFrame } };
    if (id === 'frames' && result?.data) sizes.push(result.data.data.length);
  });
  procedureLink.sendMessage({
    operation: { id: 'frames', type: 'subscription', path: 'browser.onFrame', input: { connectionId } },
  });
  // The array is handed over when the time is up, after the listener above has filled it.
  return new Promise((resolve) => setTimeout(() => resolve(sizes), ms));
}

export async function run(): Promise<Figure[]> {
  const [app, shop] = await Promise.all([
    testApp({ env: { TAVRIN_BROWSER_LOOPBACK_ONLY: '1' } }),
    startShop(),
  ]);
  try {
    shop.pages['/busy'] = BUSY_PAGE;
    // Four inner frames and the page itself make five for each tab, so ten tabs hold 50.
    shop.pages['/framed'] = '<iframe src="/sign-in"></iframe>'.repeat(4);
    const { id } = await installFromCatalog('browser');
    const call = (tool: string, args = {}) => mcpBridge.callToolDetailed(id, tool, args);

    for (let tab = 0; tab < 10; tab++)
      await call('browser_tabs', { action: 'new', url: `${shop.url}/framed` });
    const checks: number[] = [];
    for (let round = 0; round < 15; round++) {
      const start = performance.now();
      // Refused at once, so that only the check of its result takes time.
      await call('browser_click', { target: 'button' });
      checks.push(performance.now() - start);
    }
    await call('browser_close');

    await call('browser_navigate', { url: `${shop.url}/busy` });
    // A second for the page to load and its painting to settle, before the processor time is read.
    await sleep(1_000);
    // Counts this thread alone, so work on other threads of the process stays out of the share.
    const before = process.threadCpuUsage();
    const sizes = await app.page.evaluate(watch, id, WATCH_MS);
    const { user, system } = process.threadCpuUsage(before);
    // Processor time is in microseconds and the watch in milliseconds, so dividing by 10 gives
    // percent: 100,000 µs over 5,000 ms is 2 %. In the same way, 100 frames in those 5 seconds are
    // 20 a second.
    return [
      { name: 'the password check of 10 tabs with 50 frames', value: median(checks), unit: 'ms', limit: 100 },
      {
        name: 'live frames that reach the window',
        value: (sizes.length * 1000) / WATCH_MS,
        unit: 'a second',
      },
      { name: 'size of one', value: median(sizes) / 1000, unit: 'KB' },
      {
        name: "their share of the main process's loop",
        value: (user + system) / 10 / WATCH_MS,
        unit: '%',
        limit: 5,
      },
    ];
  } finally {
    await app.stop();
    await shop.stop();
  }
}
