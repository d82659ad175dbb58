import { existsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { createLogger } from '#main/log/index.ts';
import { listBackups, openTimestamp, quarantinedName } from '../backups/files.ts';
import { quarantineDatabase, restoreLatestBackup } from '../backups/restore.ts';
import { isEmptyDatabase, verifyBackup } from '../backups/verifyBackup.ts';
import {
  DatabaseOpenError,
  DbNewerThanAppError,
  isDamage,
  MigrationFailedError,
  PreMigrationBackupFailedError,
  sqliteCodeOf,
} from '../errors.ts';
import { initDb, type OpenOptions } from './initDb.ts';

const log = createLogger('database');

export interface OpenedDatabase {
  /** What the owner must be told about the data that was opened, if anything. */
  notice: string | null;
}

/**
 * Opens the workspace database at start-up and tries a second time when that fails. A damaged
 * database is replaced by its newest sound backup first. Throws errors whose message is for the owner.
 */
export function openWorkspaceDatabase(dbPath: string, options: OpenOptions): OpenedDatabase {
  // Without its file, or with one that a power cut has emptied, an owner's workspace would seem to be empty.
  const isMissing = !existsSync(dbPath);
  const isLost = (isMissing || isEmptyDatabase(dbPath)) && listBackups(dbPath).length > 0;
  const trouble = isMissing ? 'missing' : 'damaged';
  const recovered = isLost ? replaceDamagedDatabase(dbPath, openedAt(options), trouble) : null;
  try {
    initDb(dbPath, options);
    return { notice: recovered };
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
    const damaged = isDamage(error) && !verifyBackup(dbPath);
    const notice = damaged ? replaceDamagedDatabase(dbPath, openedAt(options), 'damaged') : recovered;
    try {
      initDb(dbPath, options);
      return { notice };
    } catch (secondError) {
      throw explain(secondError, dbPath);
    }
  }
}

const openedAt = ({ now = Date.now }: OpenOptions): string => openTimestamp(now());

function replaceDamagedDatabase(dbPath: string, openedAt: string, trouble: 'damaged' | 'missing'): string {
  const keptAt = quarantinedName(dbPath, openedAt);
  if (listBackups(dbPath).length === 0) {
    quarantineDatabase(dbPath, openedAt);
    return `Your data file was damaged and there was no safety copy of it, so Tavrin has started with an empty workspace. The damaged file is kept at ${keptAt}.`;
  }
  const backup = restoreLatestBackup(dbPath, openedAt);
  if (backup === null) {
    throw new DatabaseOpenError(
      `Your data file is ${trouble}, and none of its safety copies could be put in its place. Nothing was changed. Free some disk space and start Tavrin again, or get help with the files in ${dirname(dbPath)}.`,
    );
  }
  const copiedAt = statSync(backup).mtime.toLocaleString('en', { dateStyle: 'long', timeStyle: 'short' });
  const kept = trouble === 'damaged' ? ` The damaged file is kept at ${keptAt}.` : '';
  return `Your data file was ${trouble}, so Tavrin has gone back to its safety copy of ${copiedAt}. What you changed after that is missing, and what you had allowed for good asks you again.${kept}`;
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
