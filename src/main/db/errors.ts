/** The database was written by a newer application. Nothing in it was changed. */
export class DbNewerThanAppError extends Error {
  override readonly name = 'DbNewerThanAppError';
  readonly dbVersion: number;
  readonly appVersion: number;

  constructor(dbVersion: number, appVersion: number) {
    super(
      `This data was created by a newer version of Tavrin (schema v${dbVersion}, this app supports v${appVersion}). Please update Tavrin to continue.`,
    );
    this.dbVersion = dbVersion;
    this.appVersion = appVersion;
  }
}

/** No migration ran, because there is no verified copy to go back to. */
export class PreMigrationBackupFailedError extends Error {
  override readonly name = 'PreMigrationBackupFailedError';
  readonly backupPath: string;

  constructor(backupPath: string) {
    super(
      'Tavrin could not create a safety backup of your database before applying a required update, so the update was paused to protect your data. This usually means low disk space or a permissions problem in the data folder.',
    );
    this.backupPath = backupPath;
  }
}

export class MigrationFailedError extends Error {
  override readonly name = 'MigrationFailedError';
  /** Whether the copy from before the migration stands in place of the database again. */
  readonly restored: boolean;
  readonly originalError: unknown;

  constructor(restored: boolean, originalError: unknown) {
    super(
      restored
        ? 'A Tavrin update could not upgrade your database, so your data was rolled back to its pre-update state. Reinstall the previous version of Tavrin (or wait for a fix) — your data is safe.'
        : 'A Tavrin update could not upgrade your database, and no pre-update backup was available. Your existing data has been left in place, untouched.',
      { cause: originalError },
    );
    this.restored = restored;
    this.originalError = originalError;
  }
}

/** The database could not be opened for a reason outside it, which the message names. */
export class DatabaseOpenError extends Error {
  override readonly name = 'DatabaseOpenError';
}

export const sqliteCodeOf = (error: unknown): string =>
  error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : '';

/** Whether the disk, a right or another program stopped the database, and not what it was asked to do. */
export const isOutsideTrouble = (error: unknown): boolean =>
  /^SQLITE_(FULL|IOERR|READONLY|CANTOPEN|PERM|BUSY|LOCKED)/.test(sqliteCodeOf(error)) ||
  // Such trouble ends a transaction even where the failed write was forgiven.
  (sqliteCodeOf(error) === 'SQLITE_ERROR' && /no transaction is active/.test(String(error)));

/** Whether an error says that the database file itself is damaged. A search has no code of its own for that. */
export const isDamage = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(sqliteCodeOf(error)) ||
  (sqliteCodeOf(error) === 'SQLITE_ERROR' && /invalid fts5 file format/.test(String(error)));
