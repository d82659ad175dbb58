// Loaded on first use, they would take up most of a life.
import '@anthropic-ai/sdk';
import '@modelcontextprotocol/sdk/client/index.js';
import '@modelcontextprotocol/sdk/client/stdio.js';
import { subscribe } from 'node:diagnostics_channel';
import fs, { readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { Protocol } from '@modelcontextprotocol/sdk/shared/protocol.js';
import { inArray } from 'drizzle-orm';
import { authoringTools } from '#main/authoring/index.ts';
import { provideConnections } from '#main/connections/index.ts';
import { application, type Application } from '#main/contracts/application.ts';
import {
  appWindows,
  desktop,
  keychain,
  type AppWindow,
  type AppWindows,
  type Desktop,
} from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { datasetTools } from '#main/datasets/index.ts';
import { getDb, openWorkspaceDatabase, workflowRuns } from '#main/db/index.ts';
import { documentTools } from '#main/documents/index.ts';
import { engineTools } from '#main/engine/index.ts';
import { inboxTools } from '#main/programs/inbox/index.ts';
import { rfpTools } from '#main/programs/rfp/index.ts';
import { roomTools } from '#main/rooms/index.ts';
import { startAgentRuntime } from '#main/runtime/index.ts';
import { backgroundServices } from '#main/shell/backgroundServices.ts';
import { bootPasses } from '#main/shell/bootPasses.ts';
import { runGuardedSteps } from '#main/shell/guardedSteps.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { commands } from './commands.ts';
import { moveClock, passTime, sleepUntil } from './movedClock.ts';

export type FromTavrin =
  | { kind: 'ready' }
  /** The clock, whenever something outside is asked. */
  | { kind: 'now'; now: number }
  | { kind: 'done'; id: number; now: number; value?: unknown; error?: string };

const report = (message: FromTavrin) => process.send?.(message);

/** Tavrin as the application starts it, but for the window. The time stands in a file, for this was loaded before. */
export async function start(dataDir: string): Promise<void> {
  const dbPath = `${dataDir}/workspaces/default/workspace.db`;
  moveClock(Number(readFileSync(`${dataDir}/now`, 'utf8')));
  watchCalls();
  keepWhatIsOnDisk(dbPath);
  provide(keychain, testKeychain({ key: Buffer.alloc(32, 1) }));
  // An open window that nobody looks at.
  const window = { isDestroyed: () => false, contents: { isDestroyed: () => false, send() {} } };
  provide(appWindows, {
    all: () => [window as unknown as AppWindow],
  } as Partial<AppWindows> as AppWindows);
  provide(application, { keychainHold: () => undefined } as Partial<Application> as Application);
  provide(desktop, { showNotification() {}, showErrorBox: async () => {} } as Partial<Desktop> as Desktop);
  provideConnections();
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  watchRuns();
  startToolRegistry([
    ...builtInTools(process.env),
    ...engineTools,
    ...rfpTools,
    ...roomTools,
    ...inboxTools,
    ...authoringTools,
    ...datasetTools,
    ...documentTools,
  ]);
  startAgentRuntime();
  await runGuardedSteps(bootPasses);
  await runGuardedSteps(backgroundServices);
  process.on('message', ({ id, name, args }: Order) => {
    void carryOut(name, args).then((outcome) => report({ kind: 'done', id, now: Date.now(), ...outcome }));
  });
  report({ kind: 'ready' });
}

const orders = {
  ...commands,
  pass: (until: number) => passTime(until, { isBusy: () => underWay.size > 0, isAtWork }),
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

async function carryOut(name: keyof Orders, args: never[]): Promise<{ value?: unknown; error?: string }> {
  try {
    return { value: await (orders[name] as (...all: never[]) => unknown)(...args) };
  } catch (error) {
    return { error: error instanceof Error ? `${error.stack}` : String(error) };
  }
}

let isAtWork = () => false;

/** It is asked thousands of times a day. */
function watchRuns(): void {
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

function watchCalls(): void {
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
