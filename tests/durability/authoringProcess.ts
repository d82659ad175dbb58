/*
 * Runs the application's main side without a window and lets a parent process drive it by
 * messages. `start` registers the listener and reports ready; each message then names a group and
 * a procedure, and its result or error goes back under the same id. The `process` group comes
 * first in use: its `start` sets the clock, opens the database and runs the boot passes, on which
 * the routers' procedures rely. The rest of that group moves time, reads rows and arms the kill.
 */
import { authoringTools } from '#main/authoring/index.ts';
import { getAppConfig } from '#main/config/index.ts';
import { provideConnections } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { engineTools, hookScheduler } from '#main/engine/index.ts';
import { decryptText, encryptText, KEY_BYTES } from '#main/platform/keychain/index.ts';
import { authoringRouter } from '#main/router/authoring/index.ts';
import { chatRouter } from '#main/router/chat.ts';
import { runsRouter } from '#main/router/runs.ts';
import { startAgentRuntime } from '#main/runtime/index.ts';
import { bootPasses } from '#main/shell/bootPasses.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { connectOffline } from '#tests/support/standIns/offline/connectOffline.ts';

/**
 * Filled the same way in every process, so that what one life encrypted the next can decrypt.
 */
const KEY = Buffer.alloc(KEY_BYTES, 7);

/**
 * Kept from before the first `setClock`, so that a second call measures from the real clock and
 * not from one already shifted.
 */
const RealDate = Date;

/** From there it runs on. */
function setClock(to: number): void {
  const ahead = to - RealDate.now();
  const now = () => RealDate.now() + ahead;
  // Only `Date.now()` and `new Date()` without arguments are shifted. A date built from a value,
  // such as `new Date(0)`, stays what it was, and timers keep real time.
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [now()]),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
}

const commands = {
  authoring: authoringRouter.createCaller({}),
  chat: chatRouter.createCaller({}),
  runs: runsRouter.createCaller({}),
  process: {
    /** Through the application's own start-up passes, with the clock set to `now`. */
    async start(now: number) {
      // Set first, so that everything started below already reads the shifted time.
      setClock(now);
      provideIdleAreas();
      provide(keychain, {
        isEncryptionAvailable: () => true,
        encryptString: (text) => encryptText(KEY, text),
        decryptString: (encrypted) => decryptText(KEY, encrypted),
      });
      provideConnections();
      const { dbPath, userDataDir } = getAppConfig();
      openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
      startToolRegistry([...builtInTools({}), ...engineTools, ...authoringTools]);
      startAgentRuntime();
      for (const { run } of bootPasses) await run();
      await connectOffline(userDataDir);
    },
    /** The scheduler starts, and finds that time has passed. */
    async reachTime(at: number) {
      // Started under the old time and reloaded under the new one, so that the scheduler meets a
      // leap as after a long sleep.
      hookScheduler.start();
      setClock(at);
      hookScheduler.reload();
    },
    /** The process is killed inside the statement that the trigger's head describes. */
    async dieAt(trigger: string) {
      // SIGKILL cannot be caught, so no cleanup runs and the open transaction is never committed.
      getSqlite().function('die', () => Number(process.kill(process.pid, 'SIGKILL')));
      // A temporary trigger belongs to this connection and is not stored in the database file, so
      // the next life does not die of it. The head `BEFORE INSERT ON hooks` kills at the first row
      // that is about to enter `hooks`.
      getSqlite().exec(`CREATE TEMP TRIGGER death ${trigger} BEGIN SELECT die(); END`);
    },
    rows: async (sql: string) => getSqlite().prepare(sql).all() as Record<string, unknown>[],
  },
};

/**
 * Taken from the object itself, so the test's proxies are checked against the real procedures.
 */
export type Commands = typeof commands;
export type Call = { id: number; group: keyof Commands; name: string; input: unknown };
export type Answer = { id: number; result?: unknown; error?: string };

/** Tavrin without its window, which answers the window's procedures. */
export function start(): void {
  process.on('message', ({ id, group, name, input }: Call) => {
    const procedures = commands[group] as unknown as Record<string, (input: unknown) => Promise<unknown>>;
    procedures[name]?.(input).then(
      (result) => process.send?.({ id, result } satisfies Answer),
      (error: unknown) => process.send?.({ id, error: String(error) } satisfies Answer),
    );
  });
  process.send?.({ kind: 'ready' });
}
