import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { liesIn, pathsIn, placesOf, realPathOf } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { browserAgentDirs } from '../host/folders.ts';

/** A shell reaches them in more ways than can be followed: after `cd`, by a variable, by a wildcard. */
const NAMES_ITS_FOLDERS = /browser-agent[\\/]+(?:profiles|output)\b/i;

export const safeHolderDir = (holderId: string): string =>
  holderId
    .replace(/[^\w.-]/g, '_')
    .slice(0, 80)
    .replace(/^\.{0,2}$/, 'holder');

export const holderFolder = (holderId: string, outputDir = browserAgentDirs().output): string =>
  join(outputDir, safeHolderDir(holderId));

export const downloadsFolder = (holderId: string, outputDir?: string): string =>
  join(holderFolder(holderId, outputDir), 'downloads');

/** Whether a text leads into the folder, or to one that could be copied or packed with it inside. */
function reaches(root: string, text: string): boolean {
  // A bare word is seldom meant as a folder, and tools look around in the home folder for good reasons.
  const isWrittenAsPath = /[\\/~$]/.test(text);
  const home = homedir();
  const holdsHome = (path: string) => liesIn(path, home) || liesIn(path, realPathOf(home) ?? home);
  return placesOf(text).some(
    (path) => liesIn(root, path) || (isWrittenAsPath && liesIn(path, root) && !holdsHome(path)),
  );
}

/** Whether a tool is pointed at the browser's folder, which holds the cookies of every sign-in. */
export function touchesBrowserFiles(input: unknown, folder = browserAgentDirs().root): boolean {
  const real = realPathOf(folder);
  if (!real) return false;
  const roots = [...new Set([folder, real])];
  const touches = (part: unknown): boolean => {
    if (Array.isArray(part)) return part.some(touches);
    if (isRecord(part)) return Object.values(part).some(touches);
    if (typeof part !== 'string') return false;
    if (NAMES_ITS_FOLDERS.test(part.replace(/["']/g, ''))) return true;
    const paths = pathsIn(part);
    return roots.some((root) => part.includes(root) || paths.some((path) => reaches(root, path)));
  };
  return touches(input);
}

/** Of the browser's own files a page may be sent only what the same run or chat has downloaded, and no folder above. */
export function uploadsForeignFile(paths: unknown, holderId: string): boolean {
  const { root, output } = browserAgentDirs();
  return (Array.isArray(paths) ? paths : []).some((written) => {
    const path = resolve(output, String(written));
    if (liesIn(realPathOf(path) ?? path, realPathOf(root) ?? root)) return true;
    return touchesBrowserFiles(path) && !liesIn(downloadsFolder(holderId), path);
  });
}
