import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

// Plain JavaScript: the start script asks here on Node versions that cannot read types.

/** The exit code with which Tavrin asks its start script to start it again. */
export const START_AGAIN = 75;

export const updatesFolder = (/** @type {string} */ userDataDir) => path.join(userDataDir, 'updates');

/** Every installed update has a folder here, named after its version. */
export const versionsFolder = (/** @type {string} */ userDataDir) =>
  path.join(updatesFolder(userDataDir), 'versions');

/** @param {string} version */
const numbers = (version) => /^(\d{1,9})\.(\d{1,9})\.(\d{1,9})$/.exec(version)?.slice(1).map(Number);

/**
 * Whether one version is newer than another; never, when either is not of the form 1.2.3.
 * @param {string} version
 * @param {string} other
 */
export function isNewer(version, other) {
  const [mine, theirs] = [numbers(version), numbers(other)];
  if (!mine || !theirs) return false;
  const differing = mine.findIndex((number, index) => number !== theirs[index]);
  return differing >= 0 && mine[differing] > theirs[differing];
}

/** @param {string} folder */
export const versionIn = (folder) =>
  String(JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8')).version);

/**
 * The versions that were installed as updates, newest first.
 * @param {string} userDataDir
 */
export function listInstalledVersions(userDataDir) {
  const folder = versionsFolder(userDataDir);
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => numbers(name))
    .sort((a, b) => (isNewer(a, b) ? -1 : 1));
}

/**
 * The start script of the newest installed update; null when the application that asks is as new.
 * @param {string} applicationFolder
 * @param {string} userDataDir
 */
export function findNewerStartScript(applicationFolder, userDataDir) {
  const ownVersion = versionIn(applicationFolder);
  const newer = listInstalledVersions(userDataDir)
    .filter((version) => isNewer(version, ownVersion))
    .map((version) => path.join(versionsFolder(userDataDir), version, 'scripts', 'tavrin.js'));
  return newer.find((script) => existsSync(script)) ?? null;
}
