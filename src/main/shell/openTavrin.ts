import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { provideLocalAccountService } from '#account-service/host.ts';
import { authoringTools } from '#main/authoring/index.ts';
import { provideBrowserHost } from '#main/browser/index.ts';
import { getAppConfig } from '#main/config/index.ts';
import { provideConnections } from '#main/connections/index.ts';
import { application } from '#main/contracts/application.ts';
import { desktop, type AppWindow } from '#main/contracts/desktop.ts';
import { datasetTools } from '#main/datasets/index.ts';
import {
  closeDb,
  isDbAvailable,
  isLongOpening,
  keepDailyBackups,
  openWorkspaceDatabase,
  runDeferredIntegrityCheck,
} from '#main/db/index.ts';
import { documentTools } from '#main/documents/index.ts';
import { engineTools, hasStandingWork } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { registerUrlScheme, type OnlyInstance, type OpenKeychain } from '#main/platform/index.ts';
import { inboxTools } from '#main/programs/inbox/index.ts';
import { rfpTools } from '#main/programs/rfp/index.ts';
import { roomTools } from '#main/rooms/index.ts';
import { startAgentRuntime } from '#main/runtime/index.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { appIcon } from './appDocument.ts';
import { backgroundServices } from './backgroundServices.ts';
import { bootPasses } from './bootPasses.ts';
import { handleDeepLink } from './deepLinks.ts';
import { DatabaseStartError } from './fatalError.ts';
import { runGuardedSteps, type GuardedStep } from './guardedSteps.ts';
import type { EarlyWindow } from './openEarlyWindow.ts';
import { provideApplication } from './provideApplication.ts';
import { beforeQuit, closeAtFirst, closeAtLast, isQuitting, runQuitCleanup, unlessQuitting } from './quit.ts';
import { installResponses } from './responses.ts';
import { restart, watchBuild } from './restart.ts';
import { versionIn } from './updates/installedVersions.js';

const log = createLogger('start-up');

const projectDir = fileURLToPath(new URL('../../../', import.meta.url));
const BACKGROUND_DELAY_MS = 500;
/** Usually the page is there within half a second. */
const PAGE_PATIENCE_MS = 5_000;
/** After this long a window that has drawn nothing is one that nobody sees. */
const UNSEEN_MS = 10_000;
/** A keychain that takes longer is probably asking the owner, who is then told what Tavrin waits for. */
const KEYCHAIN_PATIENCE_MS = 1_500;

export interface RunningTavrin {
  /** The open window; null while there is none. */
  window(): AppWindow | null;
  /**
   * Resolves once the owner has quit, or closed the window with no work left to go on, or `stop()` was called, and
   * everything has stopped. Fails when the window is lost, and then nothing has stopped yet.
   */
  ended: Promise<void>;
  stop(): Promise<void>;
}

interface StartedBefore {
  instance: OnlyInstance;
  secrets: OpenKeychain;
  links: string[];
  env: NodeJS.ProcessEnv;
  early: EarlyWindow;
}

/** Opens the data, takes up interrupted work and shows the window. */
export async function openTavrin({
  instance,
  secrets,
  links,
  env,
  early,
}: StartedBefore): Promise<RunningTavrin> {
  const { userDataDir, dbPath } = getAppConfig();
  installResponses();

  beforeQuit(provideLocalAccountService(userDataDir));
  beforeQuit(provideConnections());
  provideBrowserHost(env);
  closeAtLast(() => {
    if (isDbAvailable()) closeDb();
  });
  const appVersion = versionIn(projectDir);
  if (isLongOpening(dbPath, appVersion)) {
    // The page can say so by itself once it is there.
    const shown = early.opening.then(
      () => {},
      () => {},
    );
    await unlessQuitting(Promise.race([shown, sleep(PAGE_PATIENCE_MS, undefined, { ref: false })]));
  }
  openDatabase(dbPath, appVersion);
  startToolRegistry([
    ...builtInTools(env),
    ...engineTools,
    ...rfpTools,
    ...roomTools,
    ...inboxTools,
    ...authoringTools,
    ...datasetTools,
    ...documentTools,
  ]);
  beforeQuit(startAgentRuntime());
  // Interrupted work must not miss a secret only because the keychain is still opening.
  let isBooted = false;
  const booted = unlessQuitting(secrets.ready).then(async () => {
    await unlessQuitting(startSteps(bootPasses));
    isBooted = true;
  });
  const patience = sleep(KEYCHAIN_PATIENCE_MS, false, { ref: false });
  if (await unlessQuitting(Promise.race([secrets.ready.then(() => true), patience]))) await booted;

  const { promise: ended, resolve: end, reject: fail } = Promise.withResolvers<void>();
  const stop = () => runQuitCleanup().then(end);
  let isTold = false;
  early.follow({
    onClosed() {
      if (isQuitting() || !hasStandingWork()) return void stop();
      if (!isTold) tellThatWorkGoesOn();
      isTold = true;
    },
    onLost: fail,
  });
  const keychainHold = () => {
    if (!isBooted) return 'waiting';
    return secrets.isLocked() ? 'locked' : undefined;
  };
  beforeQuit(provideApplication({ opening: early.opening, keychainHold, stop }));
  early.answer((await import('#main/router/index.ts')).appRouter);
  const window = await early.opening;
  closeAtFirst(() => window.current()?.close());

  // What the owner waits for has this process to itself. Who has closed the window waits for nothing in it.
  const drawn = new Promise<void>((resolve) => {
    const opened = window.current();
    opened?.onDrawn(resolve);
    opened?.onClosed(resolve);
    if (!opened) resolve();
  });
  const unseen = sleep(UNSEEN_MS, undefined, { ref: false });
  Promise.all([booted, unlessQuitting(Promise.race([drawn, unseen]))]).then(() => {
    const background = setTimeout(() => void startInBackground(), BACKGROUND_DELAY_MS);
    beforeQuit(() => clearTimeout(background));
  }, fail);

  for (const link of links) handleDeepLink(link);
  const isReplaced = watchBuild();
  instance.onSecondStart((laterLinks) => {
    // A sign-in that comes back with a link would be lost.
    if (isReplaced() && laterLinks.length === 0) return restart();
    application.showWindow();
    for (const link of laterLinks) handleDeepLink(link);
  });
  return { window: window.current, ended, stop };
}

function tellThatWorkGoesOn(): void {
  desktop.showNotification({
    title: 'Tavrin keeps working.',
    body: 'Your schedules and running work go on. Start Tavrin to open it again.',
    onClick: () => application.showWindow(),
  });
}

function openDatabase(dbPath: string, appVersion: string): void {
  try {
    openWorkspaceDatabase(dbPath, { appVersion });
  } catch (error) {
    throw new DatabaseStartError(error);
  }
}

/** Quitting waits until all of them have started, and then stops them. */
function startSteps(steps: readonly GuardedStep[]): Promise<unknown> {
  const started = runGuardedSteps(steps);
  beforeQuit(async () => (await started)());
  return started;
}

/** A copy of a damaged file would take the place of a sound one. */
async function checkAndBackUp(): Promise<void> {
  const status = await runDeferredIntegrityCheck();
  if (isQuitting() || (status !== null && status !== 'ok')) return;
  const stop = keepDailyBackups();
  beforeQuit(async () => stop());
}

/** What the owner need not wait for. */
async function startInBackground(): Promise<void> {
  await startSteps(backgroundServices);
  if (isQuitting()) return;
  void checkAndBackUp();
  const command = [process.execPath, join(projectDir, 'scripts/tavrin.js'), 'start'];
  registerUrlScheme('tavrin', command, appIcon()).catch((err: unknown) =>
    log.warn({ err }, 'Could not register the tavrin links (non-fatal)'),
  );
}
