import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openFoldersOf } from './openFolders.ts';

/** Where there are more, the folders are looked into on demand. */
const MOST_NAMES = 60;
const MOST_FOLDERS = 20;
/** A folder on another computer may not answer for minutes. */
const PATIENCE_MS = 300;

export interface OpenFolder {
  /** As its server takes it: relative to the first open folder, the others as whole paths. */
  path: string;
  /** A folder's ends with a slash. */
  names: string[];
}

/** What lies in the folders that the owner has opened, from the top down as far as there is room. */
async function read(connectionId: string): Promise<OpenFolder[]> {
  const found: OpenFolder[] = [];
  const waiting = openFoldersOf(connectionId).map((place, index) => ({
    place,
    path: index === 0 ? '.' : place,
  }));
  let room = MOST_NAMES;
  for (const { place, path } of waiting) {
    const entries = (await readdir(place, { withFileTypes: true }).catch(() => []))
      .filter(({ name }) => !name.startsWith('.'))
      .toSorted((a, b) => a.name.localeCompare(b.name));
    // Half a folder would pass for the whole.
    if (entries.length === 0 || entries.length > room) continue;
    room -= entries.length;
    found.push({
      path,
      names: entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)),
    });
    for (const entry of entries)
      if (entry.isDirectory() && waiting.length < MOST_FOLDERS)
        waiting.push({
          place: join(place, entry.name),
          path: path === '.' ? entry.name : join(path, entry.name),
        });
  }
  return found;
}

/** A folder that does not answer holds up one look, however many messages come meanwhile. */
const underWay = new Map<string, Promise<OpenFolder[]>>();

export function listOpenFiles(connectionId: string): Promise<OpenFolder[]> {
  const reading =
    underWay.get(connectionId) ?? read(connectionId).finally(() => underWay.delete(connectionId));
  underWay.set(connectionId, reading);
  return Promise.race([reading, sleep(PATIENCE_MS, [], { ref: false })]);
}
