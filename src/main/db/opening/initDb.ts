/*
 * Takes a database file from closed to ready for use, or leaves the process without one. The order
 * matters: a database that is too new is refused before anything is written, the copy is made
 * before any step or migration, and the version is stamped only after the migrations have
 * succeeded. A failed migration closes the connection and puts the copy in place of the file.
 * Every failure after connecting ends in the outer `catch`, which withdraws the connection and
 * passes the error on.
 */
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { backupBeforeMigration } from '../backups/backupBeforeMigration.ts';
import { openTimestamp } from '../backups/files.ts';
import { restoreBackup } from '../backups/restore.ts';
import { setConnection } from '../connection/current.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { DbNewerThanAppError, isOutsideTrouble, MigrationFailedError } from '../errors.ts';
import { expectIntegrityCheck } from '../integrity/runDeferredIntegrityCheck.ts';
import {
  appliedMigrations,
  applyMigrations,
  MIGRATIONS_FOLDER,
  readJournalTotal,
  readMigrations,
} from '../migrator.ts';
import { readAppVersion, stampAppVersion } from './appVersion.ts';
import { runSteps, stepsAfterMigrations, stepsBeforeMigrations, type Opening } from './steps.ts';

const log = createLogger('database');

export interface OpenOptions {
  /** The running application's version; empty when it is not known. */
  appVersion: string;
  migrationsFolder?: string;
  now?: () => number;
}

/**
 * Opens the workspace database, brings its schema up to date and makes it the process's database.
 * Opening an unchanged one reads the ledger and little else, however large the file is.
 */
export function initDb(
  dbPath: string,
  { appVersion, migrationsFolder = MIGRATIONS_FOLDER, now = Date.now }: OpenOptions,
): void {
  // One time for the whole opening, shared by the backup and by a restore that may follow.
  const openedAt = openTimestamp(now());
  const connection = openDatabaseConnection(dbPath);
  const { sqlite } = connection;
  const opening: Opening = { ...connection, dbPath, appVersion, migrationsFolder };
  try {
    refuseNewerDatabase(sqlite, migrationsFolder);
    // A database without a stamp reads as null and counts as changed; an application that does not
    // know its version never does.
    const appVersionChanged = appVersion !== '' && readAppVersion(sqlite) !== appVersion;
    const backup = backupBeforeMigration(sqlite, dbPath, migrationsFolder, openedAt, appVersionChanged);

    // Handed over with `false` for now; `true` follows when all steps are done.
    setConnection(connection, false);
    runSteps(stepsBeforeMigrations, opening);
    try {
      applyMigrations(sqlite, readMigrations(migrationsFolder));
    } catch (cause) {
      // Each migration is there as a whole or not at all, so the next start goes on where this one ends.
      if (isOutsideTrouble(cause)) throw cause;
      handleMigrationFailure(sqlite, dbPath, backup, openedAt, cause);
    }
    stampAppVersion(sqlite, appVersion);
    runSteps(stepsAfterMigrations, opening);
  } catch (error) {
    setConnection(undefined, false);
    // After a failed migration the connection is closed already, and closing it again does
    // nothing.
    sqlite.close();
    throw error;
  }
  setConnection(connection, true);
  expectIntegrityCheck();
}

function refuseNewerDatabase(sqlite: Database, migrationsFolder: string): void {
  // Compares counts, not identities: 2 recorded against 1 shipped is refused, 1 against 1 passes.
  // An unreadable journal counts as 0.
  const dbVersion = appliedMigrations(sqlite).size;
  const appVersion = readJournalTotal(migrationsFolder);
  if (dbVersion > appVersion) throw new DbNewerThanAppError(dbVersion, appVersion);
}

function handleMigrationFailure(
  sqlite: Database,
  dbPath: string,
  backup: string | null,
  openedAt: string,
  cause: unknown,
): never {
  log.error({ err: cause }, 'Database migration failed — attempting rollback to pre-migration backup');
  // The file is about to be replaced, so the connection has to let go of it first.
  try {
    sqlite.close();
  } catch (err) {
    log.warn({ err }, 'The database could not be closed before the rollback');
  }
  const restored = backup !== null && restoreBackup(dbPath, backup, openedAt);
  if (restored) log.info({ backup }, 'Rolled back to the pre-migration backup after a failed migration');
  else log.warn('No pre-migration backup to restore — live DB left in place');
  throw new MigrationFailedError(restored, cause);
}
