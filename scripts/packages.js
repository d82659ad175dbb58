import { existsSync, readFileSync } from 'node:fs';
import { inProject, nodePath } from './project.js';

/** A copy of the lock file that was installed last. */
const installedLock = inProject('node_modules/.tavrin-lock.json');

/**
 * Installs the locked packages when they are missing or others than the lock file names. False when a running Tavrin
 * uses the old ones: it has been told to start again, which brings the new ones.
 */
export async function ensurePackages() {
  const lockFile = readFileSync(inProject('package-lock.json'));
  // Every start waits for this, and bytes need not become text to be compared.
  const isCurrent = () =>
    existsSync(nodePath) && existsSync(installedLock) && readFileSync(installedLock).equals(lockFile);
  if (isCurrent()) return true;
  const { installPackages } = await import('./installPackages.js');
  return installPackages({ lockFile, installedLock, isCurrent });
}
