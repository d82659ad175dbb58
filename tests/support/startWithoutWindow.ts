/*
 * Brings up the main process for a test in one call. Substitutes for what the desktop would offer
 * are provided first, so that they are in place when the database opens, the tools are registered
 * and the runtime starts. The boot passes and background services come last, and nothing is handed
 * back to stop them with.
 */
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
import { openWorkspaceDatabase } from '#main/db/index.ts';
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
import { testKeychain } from './testKeychain.ts';

/** Tavrin as the application starts it, but for the window: `appRouter` answers what that would ask for. */
export async function startWithoutWindow(dbPath: string): Promise<void> {
  // A fixed key, where `testKeychain` would draw a random one: a later process can decrypt what an
  // earlier one stored in the same database.
  provide(keychain, testKeychain({ key: Buffer.alloc(32, 1) }));
  // An open window that nobody looks at.
  const window = { isDestroyed: () => false, contents: { isDestroyed: () => false, send() {} } };
  // Only `all` exists here. The casts hide that from the type check, so code that calls another
  // member fails when it runs. The same goes for the two partial objects below.
  provide(appWindows, {
    all: () => [window as unknown as AppWindow],
  } as Partial<AppWindows> as AppWindows);
  provide(application, { keychainHold: () => undefined } as Partial<Application> as Application);
  provide(desktop, { showNotification() {}, showErrorBox: async () => {} } as Partial<Desktop> as Desktop);
  provideConnections();
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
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
  // Awaited, so the passes are through before the first background service starts.
  await runGuardedSteps(bootPasses);
  await runGuardedSteps(backgroundServices);
}
