/*
 * Decides whether a database needs a copy before it is migrated, makes one, and stops the
 * migration when that fails. A copy is written under an unfinished name, verified, and only then
 * given its real one. A failed attempt is repeated once after the write-ahead log has been
 * emptied. If that fails too, the database itself is checked for damage, so that the error thrown
 * tells damage from other causes.
 */
import { renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { DatabaseOpenError, isDamage, PreMigrationBackupFailedError } from '../errors.ts';
import { appliedMigrations, readJournal } from '../migrator.ts';
import { backupPathFor, listBackups, listUnfinishedBackups, syncFile, unfinished } from './files.ts';
import { deleteOldBackups } from './deleteOldBackups.ts';
import { verifyBackup } from './verifyBackup.ts';

const log = createLogger('database-backup');

/**
 * Copies the database before its schema changes, and whenever another version of the application
 * opens it. Returns the verified copy, or null when there is nothing to protect.
 */
export function backupBeforeMigration(
  sqlite: Database.Database,
  dbPath: string,
  migrationsFolder: string,
  openedAt: string,
  appVersionChanged = false,
): string | null {
  const applied = appliedMigrations(sqlite);
  if (applied.size === 0) return null;
  const listed = readJournal(migrationsFolder);
  const schemaWorkPending = listed.some(({ when }) => !applied.has(when));
  if (!schemaWorkPending && !appVersionChanged) return null;

  const destination = backupPathFor(dbPath, openedAt);
  if (!attemptBackup(sqlite, dbPath, destination) && !attemptAfterCheckpoint(sqlite, dbPath, destination)) {
    // Any value that is not empty counts as consent, even "0".
    if (process.env.TAVRIN_ALLOW_UNBACKED_MIGRATION) {
      log.error(
        { destination },
        'Pre-migration backup FAILED but TAVRIN_ALLOW_UNBACKED_MIGRATION set — proceeding WITHOUT a backup',
      );
      return null;
    }
    // Throws when the database is damaged, so the lines below are reached only when the check
    // finds it sound.
    refuseDamagedDatabase(sqlite, dbPath);
    log.error({ destination }, 'Pre-migration backup FAILED and is required — failing closed (no migration)');
    throw new PreMigrationBackupFailedError(destination);
  }

  log.info(
    { destination, applied: applied.size, listed: listed.length, schemaWorkPending, appVersionChanged },
    'Created verified pre-migration database backup',
  );
  // Only now that the new copy is verified and in place may older ones go.
  deleteOldBackups(dbPath, destination);
  return destination;
}

/** No copy of a damaged database can be whole, however much space there is and however often it is tried. */
function refuseDamagedDatabase(sqlite: Database.Database, dbPath: string): void {
  const damage = findDamage(sqlite);
  if (damage === null) return;
  // Most of it can still be read, so an empty workspace must not take its place.
  if (listBackups(dbPath).length === 0) {
    throw new DatabaseOpenError(
      `Your data file is damaged, and there is no safety copy of it to go back to. Nothing was changed. Get help with the files in ${dirname(dbPath)}.`,
    );
  }
  throw new Database.SqliteError(damage, 'SQLITE_CORRUPT');
}

/**
 * The check answers "ok" or describes a problem. Damage can also make the check itself throw,
 * which counts as a finding; other errors are passed on.
 */
function findDamage(sqlite: Database.Database): string | null {
  try {
    const status = String(sqlite.pragma('quick_check', { simple: true }));
    return status === 'ok' ? null : status;
  } catch (error) {
    if (error instanceof Error && isDamage(error)) return error.message;
    throw error;
  }
}

function attemptBackup(sqlite: Database.Database, dbPath: string, destination: string): boolean {
  const copy = unfinished(destination);
  try {
    // A copy left by an interrupted run takes up space, and `VACUUM INTO` refuses a target that
    // already has content.
    for (const leftover of listUnfinishedBackups(dbPath)) rmSync(leftover);
    // The path stands inside an SQL string, so a quote in it is doubled: it's becomes it''s.
    sqlite.exec(`VACUUM INTO '${copy.replaceAll("'", "''")}'`);
    if (verifyBackup(copy)) {
      // Flushed before the rename, so that the final name never stands for a copy that is not yet
      // on the disk.
      syncFile(copy);
      renameSync(copy, destination);
      return true;
    }
    log.error({ destination }, 'Pre-migration backup failed verification');
  } catch (err) {
    log.error({ err, destination }, 'Pre-migration backup attempt failed');
  }
  rmSync(copy, { force: true });
  return false;
}

function attemptAfterCheckpoint(sqlite: Database.Database, dbPath: string, destination: string): boolean {
  try {
    // Moves the log's content into the database file and cuts the log to zero bytes, which may
    // free the space that the first attempt lacked. The second attempt is made even if this fails.
    sqlite.pragma('wal_checkpoint(TRUNCATE)');
  } catch (err) {
    log.warn({ err }, 'The write-ahead log could not be emptied before the second backup attempt');
  }
  return attemptBackup(sqlite, dbPath, destination);
}
