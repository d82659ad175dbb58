import { spawnSync } from 'node:child_process';
import { constants, copyFileSync, existsSync, linkSync, renameSync, rmSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { createLogger } from '#main/log/index.ts';
import { isOutsideTrouble, sqliteCodeOf } from '../errors.ts';
import { noteRestore } from '../settings/lastRestore.ts';
import { timestamp } from '../timestamp.ts';
import {
  backupTimeOf,
  companionsOf,
  deleteDatabase,
  isPacked,
  listBackups,
  listQuarantined,
  quarantinedName,
  syncFile,
} from './files.ts';
import { rebuildDatabase } from './rebuild.ts';
import { verifyBackup } from './verifyBackup.ts';

const log = createLogger('database-backup');

const QUARANTINED_KEPT = 3;

/**
 * Puts the newest sound backup in place of the database, and returns it; null when none could be. The database then holds
 * what the owner must be told of it.
 */
export function restoreLatestBackup(
  dbPath: string,
  openedAt: string,
  describe: (backup: string) => string,
): string | null {
  for (const backup of listBackups(dbPath)) {
    const copiedAt = timestamp(backupTimeOf(backup).getTime());
    const note = (copy: string) => noteRestore(copy, copiedAt, describe(backup));
    // Whether a packed one is sound shows once it is unpacked.
    if (!isPacked(backup) && !verifyBackup(backup)) continue;
    if (restoreBackup(dbPath, backup, openedAt, note)) return backup;
    if (!isPacked(backup)) return null;
  }
  return null;
}

/** In a program of its own, for which the opening of the database waits. */
function unpack(packed: string, destination: string): void {
  const program = fileURLToPath(new URL('./unpackProgram.ts', import.meta.url));
  const { status, stderr } = spawnSync(process.execPath, [program, packed, destination], {
    encoding: 'utf8',
  });
  if (status !== 0) throw new Error(`The backup could not be unpacked: ${stderr}`);
}

/** Puts a copy of a backup in place of the database. False when that fails. */
export function restoreBackup(
  dbPath: string,
  backup: string,
  openedAt: string,
  prepare?: (copy: string) => void,
): boolean {
  const isRestored = replaceDatabase(dbPath, openedAt, (replacement) => {
    if (isPacked(backup)) unpack(backup, replacement);
    else copyFileSync(backup, replacement);
    if (!verifyBackup(replacement)) throw new Error('The copy of the backup is damaged');
    prepare?.(replacement);
  });
  if (isRestored) log.info({ backup, dbPath }, 'Restored database from backup');
  else log.error({ backup, dbPath }, 'Failed to restore database from backup');
  return isRestored;
}

/** What became of a repair. What is blocked may succeed at the next start, since only a program or a right is in the way. */
type Repair = 'repaired' | 'completed' | 'unreadable' | 'no_room' | 'blocked';

/**
 * Puts a sound database with the same rows in place of a damaged one. Those that cannot be read are completed from the
 * newest safety copy, or stay out if there has never been one: of that the database then holds what the owner must be told.
 */
export function repairDatabase(
  dbPath: string,
  openedAt: string,
  describe: (backup: string | undefined) => string,
): Repair {
  const repair = replaceWithRepaired(dbPath, openedAt, (replacement) =>
    rebuildDatabase(dbPath, replacement, 'refused'),
  );
  if (repair !== 'unreadable') return repair;
  const copies = listBackups(dbPath);
  const copy = copies.find((backup) => !isPacked(backup) && verifyBackup(backup));
  // One that cannot complete it can still take its place.
  if (copy === undefined && copies.length > 0) return repair;
  const completed = replaceWithRepaired(dbPath, openedAt, (replacement) => {
    rebuildDatabase(dbPath, replacement, copy === undefined ? 'accepted' : { olderCopy: copy });
    noteRestore(replacement, copy && timestamp(backupTimeOf(copy).getTime()), describe(copy));
  });
  return completed === 'repaired' ? 'completed' : completed;
}

function replaceWithRepaired(
  dbPath: string,
  openedAt: string,
  rebuild: (replacement: string) => void,
): Exclude<Repair, 'completed'> {
  let failure: Exclude<Repair, 'completed' | 'repaired'> = 'blocked';
  const isRepaired = replaceDatabase(dbPath, openedAt, (replacement) => {
    try {
      rebuild(replacement);
    } catch (err) {
      failure = failureOf(err);
      throw err;
    }
    if (verifyBackup(replacement)) return;
    failure = 'unreadable';
    throw new Error('The repaired database is damaged');
  });
  return isRepaired ? 'repaired' : failure;
}

function failureOf(error: unknown): 'unreadable' | 'no_room' | 'blocked' {
  const code = sqliteCodeOf(error);
  // Where an account may fill only so much of a disk, SQLite just says that it could not write.
  if (/^(?:SQLITE_(?:FULL|IOERR_WRITE)|ENOSPC|EDQUOT)/.test(code)) return 'no_room';
  // A disk that cannot read the file any more says EIO.
  return isOutsideTrouble(error) || /^E(?!IO$)/.test(code) ? 'blocked' : 'unreadable';
}

/**
 * Puts what `write` has written in place of the database, whose files are kept under their quarantined names. Whatever
 * fails, and whenever the process ends, a database stands at its path.
 */
function replaceDatabase(dbPath: string, openedAt: string, write: (replacement: string) => void): boolean {
  const replacement = `${dbPath}.restoring`;
  const undo: (() => void)[] = [];
  try {
    deleteDatabase(replacement);
    write(replacement);
    syncFile(replacement);
    // Empty ones stay behind where it was only read last.
    for (const file of companionsOf(replacement)) rmSync(file, { force: true });

    // First the log, which would otherwise be replayed into the backup.
    for (const file of companionsOf(dbPath).filter(existsSync)) {
      const quarantined = quarantinedName(file, openedAt);
      renameSync(file, quarantined);
      undo.push(() => renameSync(quarantined, file));
    }
    if (existsSync(dbPath)) {
      const quarantined = quarantinedName(dbPath, openedAt);
      keepAlsoAs(dbPath, quarantined);
      undo.push(() => rmSync(quarantined));
    }
    renameSync(replacement, dbPath);
    deleteOldQuarantined(dbPath);
    return true;
  } catch (err) {
    log.error({ err, dbPath }, 'The database could not be replaced');
    for (const step of [...undo.reverse(), () => deleteDatabase(replacement)]) {
      attempt(step, 'A step of a failed restore could not be undone', dbPath);
    }
    return false;
  }
}

function keepAlsoAs(path: string, secondName: string): void {
  try {
    linkSync(path, secondName);
  } catch {
    // Not every file system knows a second name for a file.
    copyFileSync(path, secondName, constants.COPYFILE_EXCL);
  }
}

/** Sets the files of a database aside, so that the next opening starts with an empty one. */
export function quarantineDatabase(dbPath: string, openedAt: string): void {
  // The database last: until it is gone, an interrupted quarantine is simply found and done again.
  for (const file of [...companionsOf(dbPath), dbPath].filter(existsSync)) {
    attempt(
      () => renameSync(file, quarantinedName(file, openedAt)),
      'Failed to quarantine database file',
      file,
    );
  }
  deleteOldQuarantined(dbPath);
}

/**
 * Each failed start sets another copy aside. The first one always stays: it is what the owner had when
 * the trouble began.
 */
function deleteOldQuarantined(dbPath: string): void {
  for (const openedAt of listQuarantined(dbPath).slice(1, 1 - QUARANTINED_KEPT)) {
    for (const file of [...companionsOf(dbPath), dbPath]) {
      const path = quarantinedName(file, openedAt);
      attempt(() => rmSync(path, { force: true }), 'An old quarantined file could not be deleted', path);
    }
  }
}

function attempt(step: () => void, failure: string, path: string): void {
  try {
    step();
  } catch (err) {
    log.warn({ err, path }, failure);
  }
}
