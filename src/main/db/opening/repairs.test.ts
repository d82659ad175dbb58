/*
 * Runs the whole opening of a database against real files, with emphasis on how the migration
 * ledger ends up when the schema is ahead of it. Each test gets a starter bound to one database
 * file and calls it repeatedly with different migration sets, as successive app versions would.
 * Between starts, a test changes the schema or ledger through the current connection, then checks
 * what the next start recorded, ran or refused.
 */
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { closeDb, getSqlite } from '../connection/current.ts';
import { MigrationFailedError } from '../errors.ts';
import { temporaryFolder, writeMigrations } from '../migrations.fixture.ts';
import { MIGRATIONS_FOLDER, readMigrations } from '../migrator.ts';
import { initDb } from './initDb.ts';

afterEach(closeDb);

type Migrations = [when: number, sql: string][];

/** Opens one database with one set of migrations after the other. */
function installation() {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  let version = 0;
  // Every start gets a fresh migrations folder and a higher version, while the database file stays
  // the same.
  return (migrations: Migrations) => {
    closeDb();
    const migrationsFolder = writeMigrations(temporaryFolder(), migrations);
    initDb(dbPath, { appVersion: String(++version), migrationsFolder });
    return readMigrations(migrationsFolder);
  };
}

const ledger = () =>
  getSqlite().prepare('SELECT created_at, hash FROM __migrations ORDER BY created_at').all();

const REDUCER = 1790843000001;

const shipped = readMigrations(MIGRATIONS_FOLDER).map(({ folderMillis, sql }): Migrations[number] => [
  folderMillis,
  sql,
]);

/** A database of today whose build had the reducer's tables, but not yet its migration. */
function unreleasedReducer() {
  const start = installation();
  start(shipped);
  getSqlite().prepare('DELETE FROM __migrations WHERE created_at = ?').run(REDUCER);
  return start;
}

it('goes on after the reducer when an unreleased build has created its tables', () => {
  const start = unreleasedReducer();
  const migrations = start([
    ...shipped,
    [REDUCER - 1, 'CREATE TABLE earlier (a)'],
    [REDUCER + 1, 'CREATE TABLE later AS SELECT * FROM earlier'],
  ]);
  expect(ledger()).toEqual(migrations.map(({ folderMillis, hash }) => ({ created_at: folderMillis, hash })));
});

// One case for each kind of object checked: table, index, column. The table rfp_scan_reductions
// has to stay, since without it the check is skipped.
it.each([
  'DROP TABLE rfp_scan_budget_reservations',
  'DROP INDEX idx_rfp_budget_scan',
  'ALTER TABLE rfp_scan_assessments DROP COLUMN input_manifest_hash',
])('does not open a database with a part of the reducer missing: %s', (damage) => {
  const start = unreleasedReducer();
  getSqlite().exec(damage);
  expect(() => start(shipped)).toThrow(
    'Unreleased RFP reducer schema is incomplete; restore this profile from its pre-upgrade backup',
  );
});

it('goes back to the backup when a migration before the reducer fails', () => {
  const start = unreleasedReducer();
  const half: Migrations = [
    [20, 'CREATE TABLE earlier (a)'],
    [30, 'INSERT INTO missing VALUES (1)'],
  ];
  // The first failure, at 30, is only logged; the migrator then meets it again and throws.
  expect(() => start([...shipped, ...half])).toThrow(MigrationFailedError);
  start(shipped);
  // Holds only if 20 left no row behind and the reducer is recorded again.
  expect(ledger()).toHaveLength(shipped.length);
});

it('records a migration whose columns are all there, and runs every other', () => {
  const start = installation();
  const baseline: Migrations[number] = [10, 'CREATE TABLE notes (a)'];
  start([baseline]);
  getSqlite().exec('ALTER TABLE notes ADD one; ALTER TABLE notes ADD two');
  const present = 'ALTER TABLE `notes` ADD `one` text DEFAULT 1;--> statement-breakpoint\n'.concat(
    'ALTER TABLE notes ADD COLUMN two;',
  );
  start([
    baseline,
    [20, present],
    [30, 'ALTER TABLE notes ADD three'],
    [40, 'ALTER TABLE notes RENAME COLUMN one TO four'],
  ]);
  // Running 20 would fail on duplicate columns, so it is recorded under a substitute hash. The
  // rename in 40 does run, which turns one into four below.
  expect(ledger()).toMatchObject([{}, { created_at: 20, hash: 'fixup_m20' }, {}, {}]);
  const columns = getSqlite().prepare(`SELECT name FROM pragma_table_info('notes')`).pluck().all();
  expect(columns).toEqual(['a', 'four', 'two', 'three']);
});
