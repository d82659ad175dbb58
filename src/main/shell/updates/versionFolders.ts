import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isNewer, listInstalledVersions, updatesFolder, versionsFolder } from './installedVersions.js';

export const downloadsFolder = (userDataDir: string): string => join(updatesFolder(userDataDir), 'downloads');

/** Where a version waits until it is installed. */
export const readyFolder = (userDataDir: string, version: string): string =>
  join(updatesFolder(userDataDir), 'ready', version);

export const isPrepared = (userDataDir: string, version: string): boolean =>
  existsSync(readyFolder(userDataDir, version)) || listInstalledVersions(userDataDir).includes(version);

/** Lets the next start find a version that is ready. */
export async function installVersion(userDataDir: string, version: string): Promise<void> {
  const from = readyFolder(userDataDir, version);
  if (!existsSync(from)) return; // installed before, and not started since
  const to = join(versionsFolder(userDataDir), version);
  await mkdir(dirname(to), { recursive: true, mode: 0o700 });
  await rename(from, to);
}

/** The version before the running one stays, to go back to. */
export async function removeOldVersions(userDataDir: string, runningVersion: string): Promise<void> {
  const older = listInstalledVersions(userDataDir).filter((version) => isNewer(runningVersion, version));
  for (const version of older.slice(1)) {
    await rm(join(versionsFolder(userDataDir), version), { recursive: true, force: true });
  }
}

/** Makes a folder in which nothing stands but what has this name, if it does. */
export async function keepOnly(folder: string, kept: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    if (name !== kept) await rm(join(folder, name), { recursive: true, force: true });
  }
}
