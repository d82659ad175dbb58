/*
 * Runs small made-up migrations against a database in memory and checks order, foreign keys and
 * rollback, then looks at the migrations that ship. Each step passed to migrate() is a complete
 * migrations folder, applied to the same database as the step before, the way successive releases
 * would do it.
 */
import { expect, it } from 'vitest';
import { openDatabaseConnection } from './connection/openDatabaseConnection.ts';
import { temporaryFolder, writeMigrations } from './migrations.fixture.ts';
import { appliedMigrations, applyMigrations, MIGRATIONS_FOLDER, readMigrations } from './migrator.ts';

function migrate(...steps: [when: number, sql: string][][]) {
  const { sqlite } = openDatabaseConnection(':memory:');
  const run = (migrations: [number, string][]) =>
    applyMigrations(sqlite, readMigrations(writeMigrations(temporaryFolder(), migrations)));
  for (const migrations of steps) run(migrations);
  return { sqlite, run };
}

/**
 * With foreign keys on, DROP TABLE first deletes the rows, and the cascade would take the child
 * along.
 */
const parents = `CREATE TABLE parents (id TEXT PRIMARY KEY);
  CREATE TABLE children (id TEXT PRIMARY KEY, parent TEXT REFERENCES parents ON DELETE CASCADE);
  INSERT INTO parents VALUES ('p'); INSERT INTO children VALUES ('c', 'p');`;

it('applies a migration that was added before others that the database already has', () => {
  const { sqlite } = migrate(
    [[30, 'CREATE TABLE third (a)']],
    [
      [30, 'CREATE TABLE third (a)'],
      [20, 'CREATE TABLE second AS SELECT * FROM first'],
      [10, 'CREATE TABLE first (a)'],
    ],
  );
  // 30 was there already; 10 then has to run before 20, which reads the table that 10 creates,
  // although the journal lists them the other way round.
  expect([...appliedMigrations(sqlite)]).toEqual([30, 10, 20]);
  expect(sqlite.prepare('SELECT count(*) FROM second, third').pluck().get()).toBe(0);
});

it('keeps the rows that refer to a table while it is rebuilt', () => {
  const rebuild = `PRAGMA foreign_keys=OFF;--> statement-breakpoint
    CREATE TABLE __new_parents (id TEXT PRIMARY KEY, name TEXT);--> statement-breakpoint
    INSERT INTO __new_parents SELECT id, 'new' FROM parents;--> statement-breakpoint
    DROP TABLE parents;--> statement-breakpoint
    ALTER TABLE __new_parents RENAME TO parents;--> statement-breakpoint
    PRAGMA foreign_keys=ON;`;
  const { sqlite } = migrate([
    [10, parents],
    [20, rebuild],
  ]);
  // The join yields a row only if the child survived and its parent is in the rebuilt table.
  expect(sqlite.prepare('SELECT * FROM children JOIN parents ON parents.id = parent').get()).toMatchObject({
    parent: 'p',
    name: 'new',
  });
  expect(sqlite.pragma('foreign_keys', { simple: true })).toBe(1);
});

// Both scripts create "half" before they go wrong, so a rollback that is not complete would leave
// it behind.
it.each([
  ['leaves rows without their parent', 'CREATE TABLE half (a); DROP TABLE parents', /1 rows without the row/],
  ['fails in the middle', 'CREATE TABLE half (a); INSERT INTO missing VALUES (1)', /no such table/],
])('undoes a migration that %s, and keeps those before it', (_case, sql, message) => {
  const { sqlite, run } = migrate([[10, parents]]);
  const good: [number, string] = [20, 'CREATE TABLE good (a)'];
  expect(() => run([[10, parents], good, [30, sql]])).toThrow(message);
  // 20 stays although it ran in the same call as the failing 30, so a failure must undo no more
  // than its own migration.
  expect([...appliedMigrations(sqlite)]).toEqual([10, 20]);
  expect(sqlite.prepare(`SELECT count(*) FROM sqlite_master WHERE name = 'half'`).pluck().get()).toBe(0);
  // One parent times one child is 1; losing either row would make it 0.
  expect(sqlite.prepare('SELECT count(*) FROM parents, children').pluck().get()).toBe(1);
  expect(sqlite.pragma('foreign_keys', { simple: true })).toBe(1);
});

it('ships migrations that differ in their time, the baseline first', () => {
  const migrations = readMigrations(MIGRATIONS_FOLDER);
  // Applied migrations are told apart by this number, so two that share it would count as one.
  expect(new Set(migrations.map(({ folderMillis }) => folderMillis)).size).toBe(migrations.length);
  expect(migrations[0]?.tag).toBe('0000_baseline');
});
