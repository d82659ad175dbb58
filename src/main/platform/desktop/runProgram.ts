import { spawn, type SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

export interface ProgramResult {
  /** Null when it was ended from outside. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

export interface ProgramOptions {
  stdin?: string;
  env?: Record<string, string>;
  timeoutMs?: number;
  /** Ends the program. */
  signal?: AbortSignal | undefined;
  /** On Windows: passes the arguments without quoting them. */
  isVerbatim?: boolean;
  /** On Windows: without a console, and without the program's first window, whatever that is. */
  isHidden?: boolean;
}

/** Resolves with the child once it runs, with null when there is no such program. */
async function start(program: string, args: string[], options: SpawnOptions) {
  // Never through a shell: arguments hold what others wrote.
  const child = spawn(program, args, { ...options, shell: false });
  try {
    await once(child, 'spawn');
    return child;
  } catch {
    return null;
  }
}

/** In a locale that knows no umlauts, programs refuse every text that holds one. */
function ownEnvironment(): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isPlain = process.platform === 'linux' && !/utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return { ...process.env, ...(isPlain && { LC_ALL: 'C.UTF-8' }) };
}

/** Runs a program to its end. Null when there is no such program. */
export async function runProgram(
  program: string,
  args: string[],
  { stdin = '', env, timeoutMs, signal, isVerbatim, isHidden }: ProgramOptions = {},
): Promise<ProgramResult | null> {
  const child = await start(program, args, {
    env: { ...ownEnvironment(), ...env },
    timeout: timeoutMs,
    windowsVerbatimArguments: isVerbatim,
    windowsHide: isHidden,
  });
  if (!child?.stdout || !child.stderr || !child.stdin) return null;
  const ended = once(child, 'close') as Promise<[number | null]>;
  const end = () => void child.kill();
  if (signal?.aborted) end();
  else signal?.addEventListener('abort', end, { once: true });
  // A program that ends without reading its input is no failure.
  child.stdin.on('error', () => {}).end(stdin);
  const [stdout, stderr, [exitCode]] = await Promise.all([text(child.stdout), text(child.stderr), ended]);
  return { exitCode, stdout, stderr };
}

/** Long enough for an opener to say that it found nothing. */
const SETTLING_MS = 3_000;

/**
 * Starts a program that may stay, such as a browser, and leaves it to itself. False when it is missing
 * or failed at once.
 */
export async function launchProgram(program: string, args: string[]): Promise<boolean> {
  const child = await start(program, args, { detached: true, stdio: 'ignore' });
  if (!child) return false;
  child.unref();
  const settled = new AbortController();
  const exitCode = await Promise.race([
    once(child, 'exit').then(([code]) => Number(code ?? 1)),
    sleep(SETTLING_MS, 0, { signal: settled.signal }).catch(() => 0),
  ]);
  settled.abort();
  return exitCode === 0;
}
