import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';

const MAX_PATH_CHARS = 4096;

export function realPathOf(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}

/** Also of a file that does not exist yet: it would lie where the links in its path lead. */
function realPlaceOf(path: string): string {
  const folder = dirname(path);
  return realPathOf(path) ?? (folder === path ? path : join(realPlaceOf(folder), basename(path)));
}

const comparable = (path: string) => (process.platform === 'linux' ? path : path.normalize().toLowerCase());

export function liesIn(root: string, path: string): boolean {
  const way = relative(comparable(root), comparable(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Where a text leads as a path, with and without its links. A connection's program starts in the home folder. */
export function placesOf(text: string, from = homedir()): string[] {
  const written = text.trim();
  if (!written || written.length > MAX_PATH_CHARS || written.includes('\0')) return [];
  const path = resolve(
    from,
    written.replace(/^(?:~|\$HOME|\$\{HOME\})(?:[\\/]+|$)/, () => join(homedir(), sep)),
  );
  return [path, realPlaceOf(path)];
}

/** The text itself, and what may be a path or a `file:` address inside a command. */
export function pathsIn(text: string): string[] {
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
