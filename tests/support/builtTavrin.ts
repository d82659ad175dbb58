/** Tavrin as `npm start` runs it, with a data folder of its own, measured from outside. Needs `sh` and `ps`. */
import { execFileSync, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { connect, type CDPSession, type Page } from 'puppeteer-core';
import { approveDeviceLogin } from './approveDeviceLogin.ts';
import { patience } from './patience.ts';

export const projectDir = fileURLToPath(new URL('../..', import.meta.url));

const PATIENCE_MS = patience(60_000);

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
  const browserWSEndpoint = await readEndpoint(portFile);
  await waitForElement(browserWSEndpoint, selector);
  const took = performance.now() - begin;
  const browser = await connect({ browserWSEndpoint, defaultViewport: null });
  const [page] = await browser.pages();
  if (!page) throw new Error('The browser shows no page');
  page.setDefaultTimeout(PATIENCE_MS);
  await keepNoStacks(page);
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
  for (const deadline = performance.now() + PATIENCE_MS; performance.now() < deadline; await sleep(5)) {
    try {
      const [port, path] = readFileSync(portFile, 'utf8').split('\n');
      if (path) return `ws://127.0.0.1:${port}${path}`;
    } catch {
      // It is written when the browser listens.
    }
  }
  throw new Error('The browser did not start');
}

/**
 * A library that drives browsers has the page note where each of its errors arises, for which the page reads a script
 * again. No owner waits for that.
 */
async function keepNoStacks(page: Page): Promise<void> {
  const { _client: client } = page as unknown as { _client(): CDPSession };
  await client.call(page).send('Runtime.setMaxCallStackSizeToCapture', { size: 0 });
}

/** Waits until the browser's page has an element, with no such library beside it. */
async function waitForElement(endpoint: string, selector: string): Promise<void> {
  const socket = new WebSocket(endpoint);
  await once(socket, 'open');
  const answers = new Map<number, (result: never) => void>();
  socket.addEventListener('message', ({ data }) => {
    const { id, result = {} } = JSON.parse(String(data)) as { id: number; result?: object };
    answers.get(id)?.(result as never);
  });
  const ask = <T>(method: string, params: object = {}, sessionId?: string) =>
    new Promise<T>((resolve) => {
      const id = answers.size;
      answers.set(id, resolve);
      socket.send(JSON.stringify({ id, method, params, sessionId }));
    });

  const expression = `document.querySelector(${JSON.stringify(selector)}) !== null`;
  let sessionId: string | undefined;
  for (const deadline = performance.now() + PATIENCE_MS; performance.now() < deadline; await sleep(5)) {
    if (!sessionId) {
      const { targetInfos } = await ask<{ targetInfos: { type: string; targetId: string }[] }>(
        'Target.getTargets',
      );
      const targetId = targetInfos.find(({ type }) => type === 'page')?.targetId;
      if (!targetId) continue;
      ({ sessionId } = await ask<{ sessionId: string }>('Target.attachToTarget', {
        targetId,
        flatten: true,
      }));
    }
    const { result } = await ask<{ result?: { value?: boolean } }>(
      'Runtime.evaluate',
      { expression },
      sessionId,
    );
    if (result?.value) return socket.close();
  }
  throw new Error(`The page never showed ${selector}`);
}

/** Starting Node, once for the start script and once for the main process. */
async function startNodeTwice(): Promise<number> {
  const begin = performance.now();
  for (let times = 0; times < 2; times++) await once(spawn(process.execPath, ['-e', '0']), 'close');
  return performance.now() - begin;
}

/** Signs in as a new owner, past the terms. */
export async function signIn(page: Page): Promise<void> {
  await page.locator('::-p-text(Set up on this computer)').click();
  await page.locator('::-p-text(No page opened?)').click();
  const address = await page.waitForSelector('::-p-xpath(//h2[contains(., "this address")]/following::p[1])');
  const url = (await address?.evaluate(({ textContent }) => textContent)) ?? '';
  await approveDeviceLogin(url, { name: 'Ada Lindqvist', email: 'ada@signworks.example' });
  await page.locator('::-p-text(Agree and continue)').click();
  await page.waitForSelector('nav');
  await page.waitForSelector('main h1');
}

/** The processes that one has started, and that have a word in their command line. */
export function childrenOf(parentPid: number | undefined, word: string): { pid: number; rss: number }[] {
  const processes = execFileSync('ps', ['-A', '-o', 'ppid=,pid=,rss=,args='], { encoding: 'utf8' });
  return processes
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([parent, , , ...args]) => Number(parent) === parentPid && args.join(' ').includes(word))
    .map(([, pid, rss]) => ({ pid: Number(pid), rss: Number(rss) }));
}

/** The main process is the start script's child. */
const mainProcess = ({ process: { pid } }: Started) =>
  childrenOf(pid, 'dist/main')[0] ?? { pid: NaN, rss: NaN };

/** Resident megabytes. */
export const mainProcessMemory = (started: Started): number => mainProcess(started).rss / 1024;

/** Milliseconds that its threads have computed. `ps` counts whole seconds, so this needs Linux. */
export function mainProcessTime(started: Started): number {
  const [, fields = ''] = readFileSync(`/proc/${mainProcess(started).pid}/stat`, 'utf8').split(') ');
  const [user, system] = fields.split(' ').slice(11, 13).map(Number);
  return ((user ?? NaN) + (system ?? NaN)) * 10;
}

export function builtTavrin(folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))) {
  const dataDir = join(folder, 'data');
  const bareProfile = join(folder, 'bare');
  const browser = join(folder, 'browser');
  const browserPath = process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium';
  writeFileSync(browser, `#!/bin/sh\nexec '${browserPath}' "$@" --remote-debugging-port=0\n`);
  chmodSync(browser, 0o755);
  mkdirSync(bareProfile, { recursive: true });
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const running = new Set<Started>();
  const quiet = ['--headless=new', '--no-first-run', `--user-data-dir=${bareProfile}`, ...sandbox];
  return {
    dataDir,
    /** Until the window shows the selector. */
    async start(selector: string, env?: Record<string, string>): Promise<Started> {
      const started = await start([process.execPath, 'scripts/tavrin.js', 'start'], {
        profileDir: join(dataDir, 'window'),
        selector,
        env: { TAVRIN_BROWSER: browser, TAVRIN_USER_DATA: dataDir, TAVRIN_AUTO_CONNECT: '0', ...env },
      });
      running.add(started);
      const end = () => (running.delete(started) ? started.end() : Promise.resolve());
      return { ...started, end };
    },
    /** Milliseconds that starting Node and the browser takes without Tavrin. */
    async startBare(): Promise<number> {
      const bare = await start([browser, ...quiet, 'about:blank'], {
        profileDir: bareProfile,
        selector: 'body',
      });
      await bare.end();
      return bare.took + (await startNodeTwice());
    },
    /** With whatever a measurement that failed has left running. */
    async remove(): Promise<void> {
      await Promise.all(Array.from(running, (started) => started.end()));
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
