/*
 * Starts an application again and again on one database file, each time with a version and a list
 * of migrations of the test's choosing, and looks at the files that are left. A start closes the
 * previous connection, writes its migrations into a new folder and runs `initDb` with a clock that
 * moves on by a second. The tests then read the database and its copies over separate read-only
 * connections. They cover when a copy is made, how many are kept, and what happens when a
 * migration or the copy fails.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, expect, it, vi } from 'vitest';
import { listBackups } from '../backups/files.ts';
import { closeDb, getDb, getSqlite, isDbAvailable } from '../connection/current.ts';
import { DbNewerThanAppError, MigrationFailedError, PreMigrationBackupFailedError } from '../errors.ts';
import { temporaryFolder, writeMigrations } from '../migrations.fixture.ts';
import { projects } from '../tables/index.ts';
import { readAppVersion } from './appVersion.ts';
import { initDb } from './initDb.ts';

afterEach(() => {
  closeDb();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const first: [number, string] = [10, 'CREATE TABLE notes (text TEXT)'];
/**
 * Has the same `when` as `broken`, so it can only run after a failed `broken` if that one left no
 * row in the ledger.
 */
const second: [number, string] = [20, 'ALTER TABLE notes ADD COLUMN colour TEXT'];
/**
 * The first statement succeeds and the second fails, so the notes survive only if the deletion is
 * undone.
 */
const broken: [number, string] = [20, 'DELETE FROM notes; INSERT INTO missing VALUES (1)'];

/** An installation in a folder of its own, whose application can be exchanged for another. */
function installation(folder = temporaryFolder()) {
  const dbPath = join(folder, 'workspace.db');
  // Months count from zero, so 9 is October. Each start takes the time once and gets one a second
  // later, which keeps the file names of successive starts apart and in order.
  let clock = Date.UTC(2026, 9, 1);
  const start = (appVersion: string, migrations: [number, string][]) => {
    closeDb();
    const migrationsFolder = writeMigrations(temporaryFolder(), migrations);
    initDb(dbPath, { appVersion, migrationsFolder, now: () => (clock += 1000) });
  };
  return {
    dbPath,
    start,
    /** Leaves one note behind. */
    startFirst: () => {
      start('1.0', [first]);
      getSqlite().exec(`INSERT INTO notes VALUES ('kept')`);
    },
    /** Without the audit log, which no failure of the workspace database touches. */
    files: () =>
      readdirSync(folder)
        .filter((name) => !name.includes('audit'))
        .sort(),
  };
}

function readFrom<Result>(path: string, read: (sqlite: Database.Database) => Result): Result {
  const sqlite = new Database(path, { readonly: true });
  try {
    return read(sqlite);
  } finally {
    sqlite.close();
  }
}

const notesIn = (path: string) =>
  readFrom(path, (sqlite) => sqlite.prepare('SELECT text FROM notes').pluck().all());

it('creates the database of a new installation with the schema that the application ships with', () => {
  const { dbPath, files } = installation();
  initDb(dbPath, { appVersion: '1.0' });
  expect(getDb().select().from(projects).all()).toMatchObject([{ id: 'default', name: 'Default Project' }]);
  expect(getSqlite().pragma('journal_mode', { simple: true })).toBe('wal');
  expect(readAppVersion(getSqlite())).toBe('1.0');
  closeDb();
  // Closing the last connection folds the write-ahead log into the file and removes it. A new
  // database has nothing to copy, so no backup lies beside it either.
  expect(files()).toEqual(['workspace.db']);
  expect(isDbAvailable()).toBe(false);
  expect(() => getDb()).toThrow('Your data is not open');
});

// In the last case both sides count one migration, so the database does not pass for a newer one.
// The ledger holds 10 but not 5, though, so a migration is pending and a copy is due.
it.each([
  { case: 'the same application', version: '1.0', migrations: [first], backups: 0 },
  { case: 'another version with the same schema', version: '1.1', migrations: [first], backups: 1 },
  { case: 'another schema', version: '1.0', migrations: [first, second], backups: 1 },
  {
    case: 'an older migration in place of a newer',
    version: '1.0',
    migrations: [[5, 'SELECT 1']],
    backups: 1,
  },
] satisfies { migrations: [number, string][]; [more: string]: unknown }[])(
  'keeps $backups copies when $case opens the database',
  ({ version, migrations, backups }) => {
    const { dbPath, start, startFirst } = installation();
    startFirst();
    start(version, migrations);
    expect(listBackups(dbPath).map(notesIn)).toEqual(Array(backups).fill(['kept']));
    expect(notesIn(dbPath)).toEqual(['kept']);
  },
);

it('keeps the three newest copies', () => {
  const { dbPath, start, startFirst } = installation();
  startFirst();
  for (const version of ['1.1', '1.2', '1.3', '1.4']) start(version, [first]);
  // A copy is made before the new version is stamped, so it carries the version before: the start
  // of 1.4 copies a database of 1.3. Four updates make copies of 1.0 to 1.3, and the oldest is
  // dropped.
  expect(listBackups(dbPath).map((path) => readFrom(path, readAppVersion))).toEqual(['1.3', '1.2', '1.1']);
});

it('leaves a database of a newer application alone', () => {
  const { dbPath, start, files } = installation();
  start('2.0', [first, second]);
  // The file must be closed before its bytes are read, or changes could still be in the
  // write-ahead log.
  closeDb();
  const before = readFileSync(dbPath);
  const open = () => start('1.0', [first]);
  expect(open).toThrow(DbNewerThanAppError);
  expect(open).toThrow('(schema v2, this app supports v1)');
  // The refusal comes before the backup, so not even a copy is left behind.
  expect(files()).toEqual(['workspace.db']);
  expect(readFileSync(dbPath).equals(before)).toBe(true);
});

it('goes back to the copy from before a migration that failed', () => {
  const { dbPath, start, startFirst, files } = installation();
  startFirst();
  // This migration commits in a transaction of its own before `broken` fails. Rolling back
  // `broken` alone would leave the text as 'changed'; only the return to the copy brings back
  // 'kept'.
  const halfway: [number, string] = [15, `UPDATE notes SET text = 'changed'`];
  expect(() => start('1.1', [first, halfway, broken])).toThrow(
    expect.objectContaining({
      restored: true,
      originalError: expect.objectContaining({ code: 'SQLITE_ERROR' }),
    }),
  );
  expect(isDbAvailable()).toBe(false);
  expect(notesIn(dbPath)).toEqual(['kept']);
  // Sorted by name, the database comes first, then the backup, then the file that was set aside.
  const [backup, quarantined] = files().slice(1);
  expect(backup).toMatch(/^workspace\.db\.backup-/);
  expect(quarantined).toMatch(/^workspace\.db\.corrupt-2026-10-01T/);

  start('1.0', [first]);
  expect(notesIn(dbPath)).toEqual(['kept']);
});

it('keeps the first database that it set aside and the two newest', () => {
  const { start, startFirst, files } = installation();
  const setAside = () => files().filter((name) => name.includes('.corrupt-'));
  startFirst();
  const seen: string[] = [];
  for (let count = 0; count < 5; count++) {
    expect(() => start('1.1', [first, broken])).toThrow(MigrationFailedError);
    seen.push(setAside().at(-1) ?? '');
  }
  // Of five failed updates, the files of the first, fourth and fifth remain.
  expect(setAside()).toEqual([seen[0], ...seen.slice(-2)]);
});

it('leaves a new database in place when its first migration fails', () => {
  const { start, files } = installation();
  // There was no earlier state to copy, so nothing is restored, and the file stays with the first
  // migration applied.
  expect(() => start('1.0', [first, broken])).toThrow(expect.objectContaining({ restored: false }));
  expect(files()).toEqual(['workspace.db']);
});

/** Makes writing a copy fail a number of times, as a full disk does, with a part of it written. */
function fillDisk(times: number): void {
  // Taken before the spy replaces it; the replacement would otherwise call itself.
  const exec = Database.prototype.exec;
  let left = times;
  vi.spyOn(Database.prototype, 'exec').mockImplementation(function (this: Database.Database, sql) {
    const result = exec.call(this, sql);
    // The statement has already run, so a file exists when the error is thrown. The counter goes
    // down only for `VACUUM INTO`; other statements do not use up failures.
    if (sql.startsWith('VACUUM INTO') && left-- > 0) {
      throw new Database.SqliteError('database or disk is full', 'SQLITE_FULL');
    }
    return result;
  });
}

it('migrates after the second attempt to copy the database', () => {
  // The apostrophe in the folder's name would end an SQL string early if the path of the copy were
  // not quoted properly.
  const { dbPath, start, startFirst } = installation(temporaryFolder(`it's`));
  startFirst();
  fillDisk(1);
  start('1.0', [first, second]);
  expect(listBackups(dbPath).map(notesIn)).toEqual([['kept']]);
});

it('does not migrate without a copy, unless it was told to', () => {
  const { start, startFirst, files } = installation();
  startFirst();
  fillDisk(4);
  expect(() => start('1.0', [first, broken])).toThrow(PreMigrationBackupFailedError);
  // What the failed attempts had written of a copy is gone again.
  expect(files()).toEqual(['workspace.db']);

  vi.stubEnv('TAVRIN_ALLOW_UNBACKED_MIGRATION', '1');
  expect(() => start('1.0', [first, broken])).toThrow(MigrationFailedError);
  start('1.0', [first, second]);
  // The note is still there although `broken` deleted it without a copy to go back to: its
  // transaction was rolled back.
  expect(getSqlite().prepare('SELECT text, colour FROM notes').all()).toEqual([
    { text: 'kept', colour: null },
  ]);
});
