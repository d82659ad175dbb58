import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { createLogger } from '#main/log/index.ts';
import { BrowserStartError, type BrowserStartReason } from './browserStartError.ts';
import { quietSwitches } from './browserSwitches.ts';
import type { Connection, PipeTransport } from './cdp.ts';
import type { BrowserProgram } from './EarlyBrowser.ts';

const log = createLogger('app-window');

const commonArgs = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-extensions',
  '--disable-component-extensions-with-background-pages',
  '--hide-crash-restore-bubble',
  // Without it a banner warns the owner of the switch that keeps the browser off the network.
  '--test-type',
  // The profile holds no passwords, so the browser need not wait for a keychain.
  '--password-store=basic',
  '--use-mock-keychain',
  // Most of what the page loads comes through the pipe, so a process for the network would only delay the start.
  '--enable-features=NetworkServiceInProcess2',
];

/** Long, because a first start on a slow or busy computer is. A browser that ends is noticed at once. */
const startTimeoutMs = 90_000;
const lastWordMs = 1_000;
const closeTimeoutMs = 4_000;

export interface BrowserProcess {
  readonly connection: Connection;
  /** What the connection runs on, for tools that drive the same browser beside it. */
  readonly transport: PipeTransport;
  /** Resolves when the process is gone, for whatever reason. */
  readonly exited: Promise<void>;
  /** Whether it has ended by itself, and not in good order. */
  hasCrashed(this: void): boolean;
  end(): Promise<void>;
}

export interface BrowserProcessOptions {
  browserPath: string;
  profileDir: string;
  headless: boolean;
  /** Besides this computer; nothing else can be reached. */
  reachableHosts?: readonly string[];
  args: readonly string[];
}

/**
 * Root may never use the browser's own sandbox, and some Linux systems let only browsers use one that were installed in
 * their way. Tried anew in each process, since a setting or a package can bring it.
 */
let hasSandbox = process.getuid?.() !== 0;

export const browserArgs = (options: BrowserProcessOptions): string[] => [
  ...commonArgs,
  ...quietSwitches(options.reachableHosts),
  `--user-data-dir=${options.profileDir}`,
  ...(options.headless ? ['--headless=new', '--mute-audio'] : []),
  ...(hasSandbox ? [] : ['--no-sandbox']),
  ...options.args,
];

const spawnBrowser = (options: BrowserProcessOptions): BrowserProgram =>
  spawn(options.browserPath, browserArgs(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is for the main process, which then ends the browser in order.
    detached: process.platform !== 'win32',
    // Else Windows would hide the window itself, and not just a console.
    windowsHide: false,
  });

interface FirstSteps {
  /** A browser that runs already. */
  browser?: BrowserProgram | null;
  /** Asks the first question. Until the window is there each answer takes a while, so it should be of use. */
  ask?: (connection: Connection) => Promise<unknown>;
}

/** Starts a browser that is driven over a pipe, so that no port is opened. Resolves when it answers. */
export async function startBrowserProcess(
  options: BrowserProcessOptions,
  steps: FirstSteps = {},
): Promise<BrowserProcess> {
  try {
    return await startOnce(options, steps);
  } catch (error) {
    const lacksSandbox = error instanceof BrowserStartError && error.reason === 'no-sandbox';
    if (!lacksSandbox || options.args.includes('--no-sandbox')) throw error;
    log.warn({ err: error }, 'The browser may not use its sandbox here and runs without it');
    hasSandbox = false;
    return startOnce(options, { ...steps, browser: null });
  }
}

async function startOnce(
  options: BrowserProcessOptions,
  { browser: early, ask = (connection) => connection.send('Browser.getVersion') }: FirstSteps,
): Promise<BrowserProcess> {
  const browser = early ?? spawnBrowser(options);
  const exited = new Promise<void>((resolve) => {
    browser.once('exit', () => resolve());
    browser.once('error', () => resolve());
  });
  const failure = startFailure(browser, options);
  const [, , , input, output] = browser.stdio;
  // Loaded while the browser starts.
  const { connect } = await import('./cdp.ts');
  const { connection, transport } = connect(input as Writable, output as Readable);

  let isEnding = false;
  const end = async () => {
    isEnding = true;
    connection.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => browser.kill('SIGKILL'), closeTimeoutMs);
    await exited;
    clearTimeout(timer);
  };
  try {
    await Promise.race([ask(connection).catch(() => failure), failure]);
  } catch (error) {
    browser.kill('SIGKILL');
    throw error;
  }
  const hasCrashed = () => !isEnding && (browser.signalCode !== null || Boolean(browser.exitCode));
  return { connection, transport, exited, hasCrashed, end };
}

/** Rejects when the browser ends or stays silent; settles too late to matter once it has answered. */
function startFailure(browser: BrowserProgram, { browserPath, profileDir }: BrowserProcessOptions) {
  let output = '';
  (browser.stdio[2] as Readable).setEncoding('utf8').on('data', (text: string) => {
    output = (output + text).slice(-4_000);
  });
  const failure = new Promise<never>((_resolve, reject) => {
    browser.once('error', (cause) => reject(new BrowserStartError('missing', browserPath, { cause })));
    browser.once('close', (code) => {
      const cause = new Error(`The browser ended with code ${code}: ${output.trim()}`);
      reject(new BrowserStartError(reasonOf(output, code), profileDir, { cause }));
    });
    const giveUp = () =>
      reject(new BrowserStartError('failed', browserPath, { cause: new Error('No answer') }));
    // Tavrin may have been too busy to hear the answer: what has arrived by then is read first.
    setTimeout(() => setTimeout(giveUp, lastWordMs).unref(), startTimeoutMs).unref();
  });
  failure.catch(() => {});
  return failure;
}

function reasonOf(output: string, code: number | null): BrowserStartReason {
  if (/No usable sandbox|SUID sandbox helper/i.test(output)) return 'no-sandbox';
  if (/Missing X server|platform failed to initialize|cannot open display/i.test(output)) return 'no-display';
  // It asks for its profile's lock first, so this is told beside words about a profile in use.
  if (/Permission denied|Read-only file system/i.test(output)) return 'profile-barred';
  // A browser that finds its profile in use hands over to the one that uses it and ends without an error.
  if (code === 0 || /ProcessSingleton|profile appears to be in use/i.test(output)) return 'profile-in-use';
  return 'failed';
}
