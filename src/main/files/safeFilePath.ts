/*
 * Checks that a path leads into the managed folder, and gives either both real paths or a status
 * with a reason.
 */
import { realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';

export type SafeFilePath =
  | { ok: true; realFilePath: string; realFilesDir: string }
  | { ok: false; status: 404 | 403; reason: string };

/** Accepts a path only when it lies inside the managed folder after every link has been followed. */
export function resolveSafeFilePath(rawFilePath: string, filesDir: string): SafeFilePath {
  let realFilePath: string;
  let realFilesDir: string;
  try {
    realFilePath = realpathSync(resolve(rawFilePath));
    realFilesDir = realpathSync(filesDir);
  } catch (error) {
    return { ok: false, status: 404, reason: error instanceof Error ? error.message : String(error) };
  }
  // The separator keeps "/data/files-old" from passing as part of "/data/files". The folder itself
  // counts as inside.
  const inside = realFilePath === realFilesDir || realFilePath.startsWith(realFilesDir + sep);
  if (!inside) return { ok: false, status: 403, reason: 'path outside managed storage' };
  return { ok: true, realFilePath, realFilesDir };
}
