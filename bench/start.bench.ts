import { execFileSync, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { connect, type Page } from 'puppeteer-core';
import { approveDeviceLogin } from '#tests/support/approveDeviceLogin.ts';

/** What other programs do to a single start does not count. */
const ROUNDS = 5;
const IDLE_MS = 15_000;

const projectDir = fileURLToPath(new URL('..', import.meta.url));
const windowDir = join(projectDir, 'dist/window');

interface Started {
  page: Page;
  /** Milliseconds until the selector was there. */
  took: number;
  process: ChildProcess;
  end(): Promise<void>;
}

/** Starts a program whose browser also opens a port, and waits for something in its page. */
async function start(
  [command, ...args]: [string, ...string[]],
  { profileDir, selector, env }: { profileDir: string; selector: string; env?: Record<string, string> },
): Promise<Started> {
  const portFile = join(profileDir, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const begin = performance.now();
  const child = spawn(command, args, {
    cwd: projectDir,
    env: { ...process.env, LOG_LEVEL: 'silent', ...env },
    stdio: 'ignore',
  });
  const ended = once(child, 'close');
  const browser = await connect({ browserWSEndpoint: await readEndpoint(portFile), defaultViewport: null });
  const [page] = await browser.pages();
  if (!page) throw new Error('The browser shows no page');
  await page.waitForSelector(selector);
  const took = performance.now() - begin;
  return {
    page,
    took,
    process: child,
    async end() {
      await browser.disconnect();
      child.kill('SIGTERM');
      await ended;
    },
  };
}

async function readEndpoint(portFile: string): Promise<string> {
  for (const deadline = performance.now() + 60_000; performance.now() < deadline; await sleep(5)) {
    try {
      const [port, path] = readFileSync(portFile, 'utf8').split('\n');
      if (path) return `ws://127.0.0.1:${port}${path}`;
    } catch {
      // It is written when the browser listens.
    }
  }
  throw new Error('The browser did not start');
}

/** Starting Node, once for the start script and once for the main process. */
async function startNodeTwice(): Promise<number> {
  const begin = performance.now();
  for (let times = 0; times < 2; times++) await once(spawn(process.execPath, ['-e', '0']), 'close');
  return performance.now() - begin;
}

async function signIn(page: Page): Promise<void> {
  await page.locator('::-p-text(Set up on this computer)').click();
  const address = await page.waitForSelector('::-p-xpath(//h2[contains(., "this address")]/following::p[1])');
  const url = (await address?.evaluate(({ textContent }) => textContent)) ?? '';
  await approveDeviceLogin(url, { name: 'Ada Lindqvist', email: 'ada@signworks.example' });
  await page.locator('::-p-text(Agree and continue)').click();
  await page.locator('::-p-text(Skip setup)').click();
  await page.waitForSelector('nav');
  await page.waitForSelector('main h1');
}

/** Compressed kilobytes of the scripts that the page has loaded so far. */
async function scriptSize(page: Page): Promise<number> {
  const urls = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  const files = new Set(urls.filter((url) => url.endsWith('.js')).map((url) => basename(url)));
  const read = (file: string) =>
    readFileSync(file === 'theme.js' ? join(windowDir, file) : join(windowDir, 'assets', file));
  return [...files].reduce((sum, file) => sum + gzipSync(read(file)).length, 0) / 1024;
}

/** Resident megabytes of the main process, which is the start script's child. */
function mainProcessMemory({ process: { pid } }: Started): number {
  const processes = execFileSync('ps', ['-A', '-o', 'ppid=,rss=,args='], { encoding: 'utf8' }).split('\n');
  const main = processes
    .map((line) => line.trim().split(/\s+/))
    .find(([parent, , ...args]) => Number(parent) === pid && args.join(' ').includes('dist/main'));
  return Number(main?.[1]) / 1024;
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN;

/** From `npm start` to Home for an owner who is signed in. Needs a system with `sh` and `ps`. */
export async function run(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const dataDir = join(folder, 'data');
  const browser = join(folder, 'browser');
  const browserPath = process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium';
  writeFileSync(browser, `#!/bin/sh\nexec '${browserPath}' "$@" --remote-debugging-port=0\n`);
  chmodSync(browser, 0o755);
  const startTavrin = (selector: string) =>
    start([process.execPath, 'scripts/tavrin.js', 'start'], {
      profileDir: join(dataDir, 'window'),
      selector,
      env: { TAVRIN_BROWSER: browser, TAVRIN_USER_DATA: dataDir, TAVRIN_AUTO_CONNECT: '0' },
    });
  const bareProfile = join(folder, 'bare');
  mkdirSync(bareProfile);
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const startBareBrowser = () =>
    start(
      [
        browser,
        '--headless=new',
        '--no-first-run',
        `--user-data-dir=${bareProfile}`,
        ...sandbox,
        'about:blank',
      ],
      {
        profileDir: bareProfile,
        selector: 'body',
      },
    );

  try {
    const first = await startTavrin('button');
    await signIn(first.page);
    await first.end();
    await (await startBareBrowser()).end();

    const total: number[] = [];
    const bare: number[] = [];
    let size = 0;
    for (let round = 0; round < ROUNDS; round++) {
      const bareBrowser = await startBareBrowser();
      await bareBrowser.end();
      bare.push(bareBrowser.took + (await startNodeTwice()));
      const tavrin = await startTavrin('main h1');
      total.push(tavrin.took);
      size = await scriptSize(tavrin.page);
      await tavrin.end();
    }
    const idle = await startTavrin('main h1');
    await sleep(IDLE_MS);
    const memory = mainProcessMemory(idle);
    await idle.end();

    const own = median(total.map((time, round) => time - (bare[round] ?? NaN)));
    return [
      { name: 'start: second start until Home shows', value: median(total), unit: 'ms' },
      { name: 'start: starting Node and the browser alone', value: median(bare), unit: 'ms' },
      // 0.7 of the 1.5 seconds that a second start may take.
      {
        name: "start: Tavrin's own share against that",
        value: own / median(bare),
        unit: 'times',
        limit: 0.875,
      },
      { name: 'start: memory of the idle main process', value: memory, unit: 'MB', limit: 200 },
      { name: "start: first screen's scripts, compressed", value: size, unit: 'KB', limit: 400 },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
