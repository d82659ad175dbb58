import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { versionIn } from './installedVersions.js';
import { keepOnly } from './versionFolders.ts';

const run = promisify(execFile);

/** With the new version's own scripts, behind whatever the owner does meanwhile. */
const MAKE_READY = `
(await import('node:os')).setPriority(10);
await (await import('./scripts/packages.js')).ensurePackages();
await (await import('./scripts/builds.js')).ensureBuilds('window', 'main');`;

/**
 * Unpacks a version into a folder, fetches the packages that it is made of and builds it, so that its first start
 * needs no network and no more time than any other. The folder stands only when all of it is there: a version that
 * cannot be built here must not take the place of one that works.
 */
export async function prepareVersion(
  archive: string,
  { version, folder, signal }: { version: string; folder: string; signal: AbortSignal },
): Promise<void> {
  const unfinished = `${folder}.partial`;
  await rm(unfinished, { recursive: true, force: true });
  await mkdir(unfinished, { recursive: true, mode: 0o700 });
  try {
    // By relative names: some versions of tar take the colon of a Windows path for another computer.
    const parent = dirname(archive);
    await run('tar', ['-xzf', basename(archive), '-C', relative(parent, unfinished)], {
      cwd: parent,
      signal,
    });
    if (!existsSync(join(unfinished, 'scripts', 'tavrin.js')) || versionIn(unfinished) !== version) {
      throw new Error(`The package does not hold version ${version}`);
    }
    await run(process.execPath, ['--input-type=module', '--eval', MAKE_READY], {
      cwd: unfinished,
      signal,
    });
    await keepOnly(dirname(folder), basename(unfinished));
    await rename(unfinished, folder);
  } catch (error) {
    // After an abort, the end of the package installation may still write there; the next attempt clears it.
    if (!signal.aborted) await rm(unfinished, { recursive: true, force: true });
    throw error;
  }
}
