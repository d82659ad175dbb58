import { readFileSync, rmSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { lockFile } from './fileLock.ts';
import { isListening, listenForStarts, sendArgs } from './handOver.ts';
import {
  newInstanceAddress,
  readInstanceAddress,
  removeSocket,
  writeInstanceAddress,
} from './instanceAddress.ts';

/** Another instance holds the data folder and does not answer. The message is written for the owner. */
export class InstanceBusyError extends Error {
  override readonly name = 'InstanceBusyError';

  constructor() {
    super(
      'Tavrin is already running but does not answer. End it, or restart the computer, and start it again. Where others share your data folder, it may run on their computer.',
    );
  }
}

/** This process is the only one on its data folder, until it ends. */
export interface OnlyInstance {
  /** Gets the arguments of every later start; those that came before there was a listener as well. */
  onSecondStart(listener: (args: string[]) => void): void;
  /** For the beginning of quitting: a start from now on waits for the end and becomes the next instance. */
  stopListening(): Promise<void>;
  /** Gives the data folder free before the process ends. */
  release(): Promise<void>;
}

const RETRY_MS = 50;
/** For so long another start goes first that has its window's browser already. */
const GO_FIRST_MS = 10_000;

/** Here the start script that has started the browser already names itself. */
const earlyStart = (folder: string): string => join(folder, 'starting');

/**
 * Makes this process the only one on a data folder. Null when one was running: it then has the
 * arguments, and this process should end.
 */
export async function claimInstance({
  folder,
  args,
  patienceMs = 20_000,
}: {
  folder: string;
  args: string[];
  patienceMs?: number;
}): Promise<OnlyInstance | null> {
  await mkdir(folder, { recursive: true });
  const deadline = performance.now() + patienceMs;
  for (;;) {
    const unlock = isAnotherStarting(folder) ? null : lockFile(join(folder, 'instance.lock'));
    const previous = await readInstanceAddress(folder);
    if (unlock) {
      // Where a process closes any handle of a file, it loses its locks on it: copying the data folder
      // is enough. So the lock alone does not prove that the previous instance has ended.
      if (!previous || !(await isListening(previous))) {
        try {
          if (previous) await removeSocket(previous);
          return await listen(folder, unlock);
        } catch (error) {
          unlock();
          throw error;
        }
      }
      unlock();
    }
    if (previous && (await sendArgs(previous, args))) return null;
    if (performance.now() > deadline) throw new InstanceBusyError();
    await sleep(RETRY_MS);
  }
}

function isAnotherStarting(folder: string): boolean {
  try {
    const file = earlyStart(folder);
    // A start that was killed leaves its number behind, which another program may have by now.
    if (Math.abs(Date.now() - statSync(file).mtimeMs) > GO_FIRST_MS) return false;
    const pid = Number(readFileSync(file, 'utf8'));
    return pid > 0 && pid !== process.ppid && process.kill(pid, 0);
  } catch {
    return false;
  }
}

async function listen(folder: string, unlock: () => void): Promise<OnlyInstance> {
  let listener: ((args: string[]) => void) | undefined;
  const waiting: string[][] = [];
  const address = await newInstanceAddress(folder);
  const server = await listenForStarts(address, (args) => {
    if (listener) listener(args);
    else waiting.push(args);
  });
  await writeInstanceAddress(folder, address);
  rmSync(earlyStart(folder), { force: true });

  let stopped: Promise<void> | undefined;
  const stopListening = (): Promise<void> =>
    (stopped ??= new Promise<void>((resolve) => server.close(() => resolve())).then(() =>
      removeSocket(address),
    ));

  return {
    onSecondStart(next) {
      listener = next;
      for (const args of waiting.splice(0)) next(args);
    },
    stopListening,
    async release() {
      await stopListening();
      unlock();
    },
  };
}
