import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';

/** How the window's browser is started. */
export interface BrowserStart {
  command: string;
  args: readonly string[];
}

/** What is used of a browser's process, whoever has started it. */
export type BrowserProgram = Pick<ChildProcess, 'stdio' | 'exitCode' | 'signalCode' | 'kill'> & {
  once(event: 'exit' | 'close', listener: (code: number | null) => void): unknown;
  once(event: 'error', listener: (error: Error) => void): unknown;
};

/** The start script, which tells how the browser ended, may itself have ended by then. */
const LAST_WORD_MS = 1_000;

const noteIn = (profileDir: string): string => join(profileDir, 'start.json');

/** For the start script of the next start. Only once the browser has ended, since it would find its profile in use. */
export function noteStart(profileDir: string, start: BrowserStart): void {
  writeFileSync(noteIn(profileDir), JSON.stringify(start), { mode: 0o600 });
}

/** Not every start uses the note up, and one that comes while the browser runs must find none. */
export const forgetStart = (profileDir: string): void => rmSync(noteIn(profileDir), { force: true });

/** The browser that the start script has started already. One that is not wanted like that is ended. */
export function takeEarlyBrowser(wanted: BrowserStart | null): BrowserProgram | null {
  const { TAVRIN_EARLY_BROWSER: told } = process.env;
  // For nobody else, and for no program that Tavrin starts.
  delete process.env.TAVRIN_EARLY_BROWSER;
  if (!told) return null;
  const { pid, ...start } = JSON.parse(told) as BrowserStart & { pid: number };
  const browser = new EarlyBrowser(pid);
  if (isDeepStrictEqual(start, wanted)) return browser;
  browser.kill('SIGKILL');
  for (const pipe of browser.stdio) pipe?.destroy();
  return null;
}

/** Its pipes are this process's, and its process is the start script's child. */
class EarlyBrowser extends EventEmitter implements BrowserProgram {
  readonly stdio: BrowserProgram['stdio'];
  exitCode: number | null = null;
  signalCode: NodeJS.Signals | null = null;
  private readonly pid: number;

  constructor(pid: number) {
    super();
    this.pid = pid;
    const [errors, input, output] = [4, 5, 6].map((fd) => new Socket({ fd })) as [Socket, Socket, Socket];
    this.stdio = [null, null, errors, input, output];
    // A pipe that breaks is followed by the end, which is what counts.
    for (const pipe of [errors, input, output]) pipe.on('error', () => {});
    const told = once(process, 'message');
    output.once('close', () => {
      void Promise.race([told, sleep(LAST_WORD_MS, [{}], { ref: false })]).then(([end]) => {
        Object.assign(this, end);
        this.emit('exit', this.exitCode);
        this.emit('close', this.exitCode);
      });
    });
  }

  kill(signal?: NodeJS.Signals | number): boolean {
    try {
      return process.kill(this.pid, signal);
    } catch {
      return false;
    }
  }
}
