// Loaded on first use, they would take up most of a life.
import '@anthropic-ai/sdk';
import '@modelcontextprotocol/sdk/client/index.js';
import '@modelcontextprotocol/sdk/client/stdio.js';
import { subscribe } from 'node:diagnostics_channel';
import fs, { readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { Protocol } from '@modelcontextprotocol/sdk/shared/protocol.js';
import { inArray } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { startWithoutWindow } from '#tests/support/startWithoutWindow.ts';
import { commands } from './commands.ts';
import { moveClock, passTime, sleepUntil } from './movedClock.ts';

export type FromTavrin =
  | { kind: 'ready' }
  /** The clock, whenever something outside is asked. */
  | { kind: 'now'; now: number }
  | { kind: 'done'; id: number; now: number; value?: unknown; error?: string };

const report = (message: FromTavrin) => process.send?.(message);

/** The time stands in a file, for this was loaded before. */
export async function start(dataDir: string): Promise<void> {
  const dbPath = `${dataDir}/workspaces/default/workspace.db`;
  moveClock(Number(readFileSync(`${dataDir}/now`, 'utf8')));
  watchCalls();
  keepWhatIsOnDisk(dbPath);
  await startWithoutWindow(dbPath);
  watchRuns();
  takeOrders(orders);
}

export function takeOrders(known: object): void {
  process.on('message', ({ id, name, args }: Order) => {
    void carryOut(known, name, args).then((outcome) =>
      report({ kind: 'done', id, now: Date.now(), ...outcome }),
    );
  });
  report({ kind: 'ready' });
}

export const orders = {
  ...commands,
  pass: (until: number) => passTime(until, surroundings),
  sleep: sleepUntil,
  /** What is under way gets no answer any more, so the clock goes on without one. */
  async giveUpWaiting() {
    underWay.clear();
  },
};
export type Orders = typeof orders;

interface Order {
  id: number;
  name: keyof Orders;
  args: never[];
}

async function carryOut(
  known: object,
  name: keyof Orders,
  args: never[],
): Promise<{ value?: unknown; error?: string }> {
  try {
    return { value: await ((known as Orders)[name] as (...all: never[]) => unknown)(...args) };
  } catch (error) {
    return { error: error instanceof Error ? `${error.stack}` : String(error) };
  }
}

let isAtWork = () => false;

export const surroundings = { isBusy: () => underWay.size > 0, isAtWork: () => isAtWork() };

/** It is asked thousands of times a day. */
export function watchRuns(): void {
  const openRuns = getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(inArray(workflowRuns.status, ['queued', 'running', 'step_running']))
    .limit(1)
    .prepare();
  isAtWork = () => openRuns.get() !== undefined;
}

/** What other processes have been asked and not answered yet. */
const underWay = new Set<unknown>();

export function watchCalls(): void {
  const begin = (call: unknown) => {
    underWay.add(call);
    report({ kind: 'now', now: Date.now() });
  };
  const requestOf = (message: unknown) => (message as { request: unknown }).request;
  subscribe('undici:request:create', (message) => begin(requestOf(message)));
  for (const end of ['undici:request:trailers', 'undici:request:error']) {
    subscribe(end, (message) => void underWay.delete(requestOf(message)));
  }
  const { request } = Protocol.prototype;
  Protocol.prototype.request = function ask(this: unknown, ...args: unknown[]) {
    const call = {};
    begin(call);
    return (Reflect.apply(request, this, args) as Promise<never>).finally(() => underWay.delete(call));
  };
}

/** After a power cut only that is left which was written through to the disk: a copy of it is made each time. */
function keepWhatIsOnDisk(dbPath: string): void {
  const { fsyncSync } = fs;
  fs.fsyncSync = (handle) => {
    fsyncSync(handle);
    for (const file of [dbPath, `${dbPath}-wal`]) {
      if (fs.existsSync(file)) fs.copyFileSync(file, `${file}.on-disk`, fs.constants.COPYFILE_FICLONE);
    }
  };
  syncBuiltinESMExports();
}
