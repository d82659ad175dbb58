import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isRecord } from '#shared/isRecord.ts';
import { browserAgentDirs } from '../host/folders.ts';

const MAX_PATH_CHARS = 4096;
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

export function realPathOf(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

const comparable = (path: string) => (process.platform === 'linux' ? path : path.normalize().toLowerCase());

export function liesIn(root: string, path: string): boolean {
  const way = relative(comparable(root), comparable(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Where a text leads as a path, with and without its links. A connection's program starts in the home folder. */
function placesOf(text: string): string[] {
  const written = text.trim();
  if (!written || written.length > MAX_PATH_CHARS) return [];
  const path = resolve(homedir(), written.replace(/^(?:~|\$HOME|\$\{HOME\})(?:[\\/]+|$)/, ''));
  return [path, realPathOf(path) ?? path];
}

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

/** The text itself, and what may be a path or a `file:` address inside a command. */
function pathsIn(text: string): string[] {
  const words = text.match(/"[^"\n]*"|'[^'\n]*'|(?:\\ |[^\s"'=;|&<>(),`])+/g) ?? [];
  const paths = words
    .filter((word) => /[\\/]/.test(word))
    .map((word) => word.replace(/^["'@]|["']$/g, '').replaceAll('\\ ', ' '));
  return [text, ...new Set(paths).values().take(1000)].map((path) => {
    const url = /^\s*file:/i.test(path) && URL.parse(path);
    if (!url) return path;
    const plain = url.pathname.replace(/(?:%[\da-f]{2})+/gi, (code) =>
      Buffer.from(code.replaceAll('%', ''), 'hex').toString(),
    );
    return plain.replace(/^\/(?=[a-z]:)/i, '');
  });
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
