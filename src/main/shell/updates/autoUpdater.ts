import { fileURLToPath } from 'node:url';
import { getAppConfig } from '#main/config/index.ts';
import { provide } from '#main/contracts/service.ts';
import { appUpdates, type InstallAnswer, type UpdateState } from '#main/contracts/updates.ts';
import { createLogger } from '#main/log/index.ts';
import { restart } from '../restart.ts';
import { followFeed } from './followFeed.ts';
import { versionIn } from './installedVersions.js';
import { configuredFeed } from './updateFeed.ts';

const log = createLogger('auto-updater');

interface UpdaterOptions {
  env?: NodeJS.ProcessEnv;
  userDataDir?: string;
  appVersion?: string;
}

const ownVersion = () => versionIn(fileURLToPath(new URL('../../../../', import.meta.url)));

/**
 * Keeps the application current. Each new version gets a folder of its own among the owner's data, next
 * to the previous one; the folder that Tavrin was first started from is never changed. Installing a
 * version only moves its folder to where the start script looks for the newest. Returns what stops the
 * updates and installs a version that is ready.
 */
export function initAutoUpdater({
  env = process.env,
  userDataDir = getAppConfig().userDataDir,
  appVersion = ownVersion(),
}: UpdaterOptions = {}): () => Promise<void> {
  const updateState: UpdateState = { available: false, downloaded: false, version: null };
  const takeBack = provide(appUpdates, {
    updateState,
    installAndRestart: () => installAndRestart(updateState),
  });
  const feed = env.TAVRIN_DEV_SERVER_URL ? null : configuredFeed(env);
  const stopFollowing = feed && followFeed(feed, { updateState, userDataDir, appVersion });
  return async () => {
    takeBack();
    await stopFollowing?.();
  };
}

function installAndRestart({ downloaded }: UpdateState): InstallAnswer {
  if (!downloaded) {
    log.warn('Install and restart asked with no downloaded update; nothing stopped');
    return { ok: false, message: 'No update is ready to install.' };
  }
  // Stopping the updates is a part of that, and installs the version.
  restart();
  return { ok: true };
}
