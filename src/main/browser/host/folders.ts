import { chmod, mkdir, readdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import { extname, isAbsolute, join, relative } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { ServiceError } from '#main/lib/index.ts';

const OWNER_ONLY = 0o700;
const DAY_MS = 86_400_000;
const MAX_SCREENSHOT_BYTES = 5 * 1024 * 1024;
const MIME: Record<string, BrowserScreenshot['mimeType']> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
};

export interface BrowserAgentDirs {
  root: string;
  /** Holds one profile for each connection. */
  profiles: string;
  /** Screenshots and downloads. */
  output: string;
  recipes: string;
}

export function browserAgentDirs(): BrowserAgentDirs {
  const root = join(getAppConfig().userDataDir, 'browser-agent');
  return {
    root,
    profiles: join(root, 'profiles'),
    output: join(root, 'output'),
    recipes: join(root, 'recipes'),
  };
}

/** Two browsers cannot run on one profile, and must not share their sign-ins. */
export const profileDirOf = (connectionId: string): string =>
  join(browserAgentDirs().profiles, `connection-${encodeURIComponent(connectionId)}`);

/** For this user only: a profile holds the cookies of every sign-in. */
export async function makeBrowserFolders(connectionId: string): Promise<void> {
  const { root, output } = browserAgentDirs();
  for (const folder of [profileDirOf(connectionId), output]) {
    await mkdir(folder, { recursive: true, mode: OWNER_ONLY });
  }
  // A folder that was there may be open to others. Some file systems know no rights.
  if (process.platform !== 'win32') await chmod(root, OWNER_ONLY).catch(() => {});
}

/** Returns how many entries it removed. Never fails. */
export async function pruneOldScreenshots(
  outputDir: string,
  maxAgeDays = 7,
  now = Date.now(),
): Promise<number> {
  let removed = 0;
  for (const entry of await readdir(outputDir, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isFile() && !entry.isDirectory()) continue;
    const path = join(outputDir, entry.name);
    try {
      if (await changedSince(path, now - maxAgeDays * DAY_MS)) continue;
      await rm(path, { recursive: true });
      removed++;
    } catch {
      // In use or gone already: the next start tries again.
    }
  }
  return removed;
}

/** A folder's own time does not move when a file arrives in a folder below it. */
async function changedSince(path: string, time: number): Promise<boolean> {
  const stats = await stat(path);
  if (stats.mtimeMs >= time) return true;
  if (!stats.isDirectory()) return false;
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (!entry.isSymbolicLink() && (await changedSince(join(path, entry.name), time))) return true;
  }
  return false;
}

export interface BrowserScreenshot {
  mimeType: 'image/jpeg' | 'image/png';
  base64: string;
}

/** Only what lies in the output folder, wherever links lead. */
export async function readBrowserScreenshot(
  file: string,
  outputDir = browserAgentDirs().output,
): Promise<BrowserScreenshot> {
  const mimeType = MIME[extname(file).toLowerCase()];
  if (!mimeType) throw new ServiceError('BAD_REQUEST', 'That is not a screenshot.');
  const gone = (cause: unknown): never => {
    throw new ServiceError('NOT_FOUND', 'That screenshot is no longer available.', { cause });
  };
  const [real, folder] = await Promise.all([realpath(file), realpath(outputDir)]).catch(gone);
  const inside = relative(folder, real);
  if (inside === '' || inside.startsWith('..') || isAbsolute(inside)) {
    throw new ServiceError('FORBIDDEN', 'That is not a screenshot the browser took.');
  }
  if ((await stat(real).catch(gone)).size > MAX_SCREENSHOT_BYTES) {
    throw new ServiceError('BAD_REQUEST', 'That screenshot is too large to show.');
  }
  return { mimeType, base64: await readFile(real, 'base64').catch(gone) };
}
