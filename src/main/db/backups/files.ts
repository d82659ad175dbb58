import { closeSync, fsyncSync, openSync, readdirSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { timestamp } from '../timestamp.ts';

const MARKER = '.backup-';
const EXTENSION = '.db';
const PACKED = '.zst';

/** The time of one attempt to open the database, as it stands in the names of the files it makes. */
export const openTimestamp = (now: number): string => timestamp(now).replaceAll(/[:.]/g, '-');

export const backupPathFor = (dbPath: string, openedAt: string): string =>
  `${dbPath}${MARKER}${openedAt}${EXTENSION}`;

const openTimestampOf = (backupPath: string): string =>
  backupPath.slice(backupPath.lastIndexOf(MARKER) + MARKER.length).slice(0, openTimestamp(0).length);

/** The day on which a backup was made. */
export const backupDayOf = (backupPath: string): string =>
  openTimestampOf(backupPath).slice(0, 'yyyy-mm-dd'.length);

/** When a backup was made. A file that is taken along to another computer may get a new time there, but not a new name. */
export function backupTimeOf(backupPath: string): Date {
  const time = new Date(openTimestampOf(backupPath).replace(/T(\d\d)-(\d\d)-(\d\d)-/, 'T$1:$2:$3.'));
  return Number.isNaN(time.getTime()) ? statSync(backupPath).mtime : time;
}

export const packedName = (backupPath: string): string => `${backupPath}${PACKED}`;

export const isPacked = (backupPath: string): boolean => backupPath.endsWith(packedName(EXTENSION));

/**
 * The backups of a database, newest first, also those that are packed; none when the folder cannot be read. One of a
 * time to come is from before a clock that was ahead was set right, so it is older than all others.
 */
export function listBackups(dbPath: string, now = Date.now()): string[] {
  const prefix = `${basename(dbPath)}${MARKER}`;
  const present = `${prefix}${openTimestamp(now + 1)}`;
  const names = filesBeside(dbPath)
    .filter((name) => name.startsWith(prefix) && (name.endsWith(EXTENSION) || isPacked(name)))
    .sort()
    .reverse();
  return [...names.filter((name) => name < present), ...names.filter((name) => name >= present)].map((name) =>
    join(dirname(dbPath), name),
  );
}

/** A backup that is still being written. It does not count as one until it is verified and renamed. */
export const unfinished = (backupPath: string): string => `${backupPath}${UNFINISHED}`;

const UNFINISHED = '.partial';

/** What a process that was ended while it wrote a backup has left behind. */
export function listUnfinishedBackups(dbPath: string): string[] {
  const prefix = `${basename(dbPath)}${MARKER}`;
  return filesBeside(dbPath)
    .filter((name) => name.startsWith(prefix) && name.endsWith(UNFINISHED))
    .map((name) => join(dirname(dbPath), name));
}

function filesBeside(dbPath: string): string[] {
  try {
    return readdirSync(dirname(dbPath));
  } catch {
    return [];
  }
}

/**
 * The write-ahead log and its index, without which the newest changes are missing, and the journal of a change that was
 * interrupted while there was no such log yet.
 */
export const companionsOf = (dbPath: string): string[] =>
  ['-wal', '-shm', '-journal'].map((ending) => `${dbPath}${ending}`);

/** Of a copy: what an interrupted process has left beside it would be taken for the next one's. */
export function deleteDatabase(path: string): void {
  for (const file of [path, ...companionsOf(path)]) rmSync(file, { force: true });
}

const QUARANTINED = '.corrupt-';

/** Where a file of a database is kept when another takes its place. */
export const quarantinedName = (path: string, openedAt: string): string => `${path}${QUARANTINED}${openedAt}`;

/** When databases were set aside, oldest first. */
export function listQuarantined(dbPath: string): string[] {
  const prefix = quarantinedName(basename(dbPath), '');
  return filesBeside(dbPath)
    .filter((name) => name.startsWith(prefix))
    .map((name) => name.slice(prefix.length))
    .sort();
}

/** Returns once the file's contents have reached the disk. */
export function syncFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
