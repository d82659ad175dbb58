/*
 * Checks the feed, prepares a newer version and installs it when the updates are stopped. A check
 * runs from the signed manifest through download and unpacking to a notification, and records its
 * progress in the `updateState` object shared with the caller. One abort signal reaches every
 * network and build step, so stopping can cut a check short and wait for its end before it
 * installs.
 */
import { rm } from 'node:fs/promises';
import { desktop } from '#main/contracts/desktop.ts';
import type { UpdateState } from '#main/contracts/updates.ts';
import { createLogger } from '#main/log/index.ts';
import { downloadPackage } from './downloadPackage.ts';
import { isNewer } from './installedVersions.js';
import { prepareVersion } from './prepareVersion.ts';
import { readManifest, type Manifest } from './readManifest.ts';
import type { UpdateFeed } from './updateFeed.ts';
import {
  downloadsFolder,
  installVersion,
  isPrepared,
  readyFolder,
  removeOldVersions,
} from './versionFolders.ts';

const log = createLogger('auto-updater');

const CHECK_INTERVAL_MS = 4 * 60 * 60_000;

interface Following {
  updateState: UpdateState;
  userDataDir: string;
  appVersion: string;
}

/**
 * Looks for a newer version now and every four hours, and prepares it. Returns what ends that and
 * installs the version that is ready by then.
 */
export function followFeed(
  feed: UpdateFeed,
  { updateState, userDataDir, appVersion }: Following,
): () => Promise<void> {
  const stopping = new AbortController();
  const { signal } = stopping;
  // Set only once a version is fully prepared; what stops the updates installs nothing else.
  let ready: string | null = null;
  let checking: Promise<void> | undefined;

  async function check(): Promise<void> {
    const manifest = await readManifest(feed, signal);
    const { version } = manifest;
    if (!isNewer(version, appVersion)) return log.info('App is up to date');
    // Without this, every later check would announce the same version again. After a failure
    // `ready` is not set to the version, so the next check tries once more.
    if (version === ready) return;
    // Changed in place, because the caller has already given this object out.
    Object.assign(updateState, { available: true, downloaded: false, version });
    log.info({ version }, 'Update available, downloading…');
    try {
      await prepare(manifest);
    } catch (err) {
      if (!signal.aborted) log.error({ err }, 'Auto-updater error');
      return;
    }
    ready = version;
    updateState.downloaded = true;
    log.info({ version }, 'Update downloaded, ready to install');
    announce(version);
  }

  async function prepare(manifest: Manifest): Promise<void> {
    const { version } = manifest;
    // Skips download and build, but `check` still marks the version as ready and announces it.
    if (isPrepared(userDataDir, version)) return;
    const archive = await downloadPackage(manifest, {
      feedUrl: feed.url,
      folder: downloadsFolder(userDataDir),
      signal,
    });
    await prepareVersion(archive, { version, folder: readyFolder(userDataDir, version), signal });
    // Deleted only after success: if preparing fails, the next attempt finds the archive at full
    // size and needs no second download.
    await rm(archive);
  }

  const checkNow = (failure: string) => {
    // One check at a time: a tick of the timer during a long download does nothing. Failures are
    // caught before the promise is stored, so awaiting it when stopping cannot throw.
    checking ??= check()
      .catch((err: unknown) => {
        if (!signal.aborted) log.warn({ err }, failure);
      })
      .finally(() => {
        checking = undefined;
      });
  };
  checkNow('Initial update check failed (non-fatal)');
  const timer = setInterval(checkNow, CHECK_INTERVAL_MS, 'Periodic update check failed (non-fatal)');
  timer.unref();
  removeOldVersions(userDataDir, appVersion).catch((err: unknown) =>
    log.warn({ err }, 'An old version could not be removed'),
  );

  return async () => {
    clearInterval(timer);
    // Aborting first keeps the wait short, and waiting before the install means that no check is
    // still at work on the folders.
    stopping.abort();
    await checking;
    if (ready !== null) await installVersion(userDataDir, ready);
  };
}

function announce(version: string): void {
  desktop.showNotification({
    title: `Tavrin ${version} is ready`,
    body: 'It will be installed when you quit Tavrin.',
  });
}
