import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { Page } from 'puppeteer-core';
import { builtTavrin, mainProcessMemory, projectDir, signIn } from '#tests/support/builtTavrin.ts';
import { median, type Figure } from './measuring.ts';

/** What other programs do to a single start does not count. */
const ROUNDS = 5;
const IDLE_MS = 15_000;

const windowDir = join(projectDir, 'dist/window');

/** Compressed kilobytes of the scripts that the page has loaded so far. */
async function scriptSize(page: Page): Promise<number> {
  const urls = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  const files = new Set(urls.filter((url) => url.endsWith('.js')).map((url) => basename(url)));
  const read = (file: string) =>
    readFileSync(file === 'theme.js' ? join(windowDir, file) : join(windowDir, 'assets', file));
  return [...files].reduce((sum, file) => sum + gzipSync(read(file)).length, 0) / 1024;
}

/** From `npm start` to Home for an owner who is signed in. */
export async function run(): Promise<Figure[]> {
  const tavrin = builtTavrin();
  try {
    const first = await tavrin.start('button');
    await signIn(first.page);
    await first.end();
    await tavrin.startBare();

    const total: number[] = [];
    const bare: number[] = [];
    let size = 0;
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await tavrin.startBare());
      const started = await tavrin.start('main h1');
      total.push(started.took);
      // The heading stands before what it is about has loaded.
      await started.page.waitForSelector('[data-home-stack-card]');
      size = await scriptSize(started.page);
      await started.end();
    }
    const idle = await tavrin.start('main h1');
    await sleep(IDLE_MS);
    const memory = mainProcessMemory(idle);
    await idle.end();

    const own = median(total.map((time, round) => time - (bare[round] ?? NaN)));
    return [
      { name: 'start: second start until Home shows', value: median(total), unit: 'ms' },
      { name: 'start: starting Node and the browser alone', value: median(bare), unit: 'ms' },
      {
        name: "start: Tavrin's own share against that",
        value: own / median(bare),
        unit: 'times',
        limit: 0.6,
      },
      { name: 'start: memory of the idle main process', value: memory, unit: 'MB', limit: 200 },
      { name: "start: first screen's scripts, compressed", value: size, unit: 'KB', limit: 400 },
    ];
  } finally {
    await tavrin.remove();
  }
}
