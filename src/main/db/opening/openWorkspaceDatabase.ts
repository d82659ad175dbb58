import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { createLogger } from '#main/log/index.ts';
import {
  backupTimeOf,
  listBackups,
  listQuarantined,
  openTimestamp,
  quarantinedName,
} from '../backups/files.ts';
import { quarantineDatabase, repairDatabase, restoreLatestBackup } from '../backups/restore.ts';
import { isEmptyDatabase, verifyBackup } from '../backups/verifyBackup.ts';
import { closeDb } from '../connection/current.ts';
import {
  DatabaseOpenError,
  DbNewerThanAppError,
  isDamage,
  MigrationFailedError,
  PreMigrationBackupFailedError,
  sqliteCodeOf,
} from '../errors.ts';
import { raiseDataNotice } from '../integrity/dataNotices.ts';
import {
  isRepairDue,
  tellBeyondRepair,
  tellOfRoomForRepair,
  withdrawDamage,
} from '../integrity/runDeferredIntegrityCheck.ts';
import { untoldRestore, withdrawUntoldRestore } from '../settings/lastRestore.ts';
import { initDb, type OpenOptions } from './initDb.ts';

const log = createLogger('database');

/**
 * Opens the workspace database at start-up and tries a second time when that fails. A damaged database is repaired first, or
 * replaced by its newest sound backup, of which the owner is told. Throws errors whose message is for the owner.
 */
export function openWorkspaceDatabase(dbPath: string, options: OpenOptions): void {
  // Without its file, or with one that a power cut has emptied, an owner's workspace would seem to be empty.
  const isMissing = !existsSync(dbPath);
  const isLost = (isMissing || isEmptyDatabase(dbPath)) && listBackups(dbPath).length > 0;
  if (isLost) replaceDamagedDatabase(dbPath, openedAt(options), isMissing ? 'missing' : 'damaged');
  try {
    initAndTell(dbPath, options);
    if (isRepairDue()) repairOpened(dbPath, options);
  } catch (error) {
    // These have left the data as it should be; the same would only happen again.
    if (
      error instanceof DbNewerThanAppError ||
      error instanceof PreMigrationBackupFailedError ||
      error instanceof MigrationFailedError
    ) {
      throw error;
    }
    log.error({ err: error, dbPath }, 'The database could not be opened; trying once more');
    const isDamaged = (isDamage(error) || error instanceof DatabaseOpenError) && !verifyBackup(dbPath);
    const at = openedAt(options);
    const repair = isDamaged ? repairDatabase(dbPath, at, describeCompletion(dbPath, at)) : undefined;
    if (repair === 'no_room') {
      // A safety copy may need less, and would cost all that is newer.
      throw new DatabaseOpenError(
        `Your data file is damaged, and the disk has no room to repair it. Nothing was changed. ${makeRoom(dbPath)}, then start Tavrin again.`,
      );
    }
    if (repair === 'blocked') {
      throw new DatabaseOpenError(
        `Your data file is damaged, and Tavrin could not put the repaired one in its place. Nothing was changed. Close other programs that use the folder ${dirname(dbPath)}, then start Tavrin again.`,
      );
    }
    if (isDamage(error) && repair === 'unreadable') replaceDamagedDatabase(dbPath, at, 'damaged');
    try {
      initAndTell(dbPath, options);
      if (repair === 'repaired') tellOfRepair(dbPath, at);
    } catch (secondError) {
      throw explain(secondError, dbPath);
    }
  }
}

/** Damage that an earlier check has found, and that opening does not meet. */
function repairOpened(dbPath: string, options: OpenOptions): void {
  closeDb();
  const at = openedAt(options);
  const repair = repairDatabase(dbPath, at, describeCompletion(dbPath, at));
  initAndTell(dbPath, options);
  if (repair === 'repaired') tellOfRepair(dbPath, at);
  if (repair === 'unreadable') tellBeyondRepair(dbPath);
  // The check that follows tells of it anew, and the next start tries again.
  if (repair === 'blocked') withdrawDamage();
  if (repair === 'no_room') tellOfRoomForRepair(makeRoom(dbPath));
}

const makeRoom = (dbPath: string): string => `Free twice the size of ${dbPath}`;

const describeCompletion = (dbPath: string, at: string) => (backup: string | undefined) => {
  const lost = backup
    ? `and has put in its place what your safety copy of ${dayOf(backup)} holds there. Some entries may be older than you know them or missing`
    : 'but there was no safety copy to complete it from. Some entries may be missing or have gaps';
  return `A part of your data file could not be read any more. Tavrin has kept all the rest, ${lost}, and what you had allowed for good asks you again. The damaged file is kept at ${quarantinedName(dbPath, at)}.`;
};

const dayOf = (backup: string): string =>
  backupTimeOf(backup).toLocaleString('en', { dateStyle: 'long', timeStyle: 'short' });

/** What the damage has changed in an entry that can still be read, nobody can tell. */
function tellOfRepair(dbPath: string, at: string): void {
  withdrawDamage();
  raiseDataNotice({
    id: `repaired:${at}`,
    title: 'Your data file was damaged and is repaired',
    text: `Tavrin could read every entry in it. Should one be missing or not as you know it, get help with the damaged file, which is kept at ${quarantinedName(dbPath, at)}.`,
  });
}

/**
 * Goes by what is on the disk: the start that has replaced a database may have ended before it could tell anybody, on a
 * full disk or while it brought an old copy up to date.
 */
function initAndTell(dbPath: string, options: OpenOptions): void {
  const setAsideAt = existsSync(dbPath) ? undefined : listQuarantined(dbPath).at(-1);
  initDb(dbPath, options);
  if (setAsideAt !== undefined) {
    tell(
      setAsideAt,
      `Your data file was damaged and there was no safety copy of it, so Tavrin has started with an empty workspace. The damaged file is kept at ${quarantinedName(dbPath, setAsideAt)}.`,
    );
  }
  const restore = untoldRestore();
  if (restore) withdrawDamage();
  if (restore && tell(restore.restoredAt, restore.untold)) withdrawUntoldRestore();
}

const tell = (replacedAt: string, text: string): boolean =>
  raiseDataNotice({ id: `replaced:${replacedAt}`, title: 'Your data is not as you left it', text });

const openedAt = ({ now = Date.now }: OpenOptions): string => openTimestamp(now());

function replaceDamagedDatabase(dbPath: string, openedAt: string, trouble: 'damaged' | 'missing'): void {
  if (listBackups(dbPath).length === 0) {
    quarantineDatabase(dbPath, openedAt);
    return;
  }
  const kept =
    trouble === 'damaged' ? ` The damaged file is kept at ${quarantinedName(dbPath, openedAt)}.` : '';
  const describe = (backup: string) =>
    `Your data file was ${trouble}, so Tavrin has gone back to its safety copy of ${dayOf(backup)}. What you changed after that is missing, and what you had allowed for good asks you again.${kept}`;
  if (restoreLatestBackup(dbPath, openedAt, describe) === null) {
    throw new DatabaseOpenError(
      `Your data file is ${trouble}, and none of its safety copies could be put in its place. Nothing was changed. Free some disk space and start Tavrin again, or get help with the files in ${dirname(dbPath)}.`,
    );
  }
}

/** Gives an error of the database engine a sentence for the owner; other errors stay as they are. */
export function explain(error: unknown, dbPath: string): unknown {
  const folder = dirname(dbPath);
  const because = (sentence: string) => new DatabaseOpenError(sentence, { cause: error });
  if (!existsSync(folder)) return because(`The data folder ${folder} does not exist.`);

  const code = sqliteCodeOf(error);
  if (code.startsWith('SQLITE_FULL')) {
    return because('The disk is full. Free some space, then start Tavrin again.');
  }
  if (/^SQLITE_(READONLY|CANTOPEN|PERM)/.test(code)) {
    return because(
      `Tavrin may not write to the file ${dbPath}. Give your user account the right to change it and its folder, then start Tavrin again.`,
    );
  }
  if (/^SQLITE_(BUSY|LOCKED)/.test(code)) {
    return because(
      `Another program is using the file ${dbPath}. Close that program, then start Tavrin again.`,
    );
  }
  if (code.startsWith('SQLITE_IOERR')) {
    return because(
      `The disk with the folder ${folder} could not be read or written. Check that it is connected and not full, then start Tavrin again.`,
    );
  }
  if (isDamage(error)) {
    return because(`The file ${dbPath} is damaged. Get help before you change anything in its folder.`);
  }
  return error;
}
