/*
 * Kills a real process with SIGKILL at random moments while it migrates or writes, and checks each
 * time that the database is whole. Each of the four lives has a folder and a seed of its own and
 * goes through up to six versions, every one adding migrations to those shipped before. The child
 * reports each pair of rows only after its commit, so a reported row that is absent is a real
 * loss. A last start without a kill must then complete all migrations.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { listBackups } from '../backups/files.ts';
import { verifyBackup } from '../backups/verifyBackup.ts';
import { closeDb } from '../connection/current.ts';
import { temporaryFolder, writeMigrations } from '../migrations.fixture.ts';
import { appliedMigrations } from '../migrator.ts';
import { initDb } from './initDb.ts';

type Migrations = [when: number, sql: string][];

const program = fileURLToPath(new URL('./killed.fixture.ts', import.meta.url));

const start: Migrations = [
  [
    1,
    `CREATE TABLE left_rows (id TEXT PRIMARY KEY);
     CREATE TABLE right_rows (id TEXT PRIMARY KEY);
     CREATE TABLE bulk AS
       WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
       SELECT i, hex(randomblob(50)) AS filler FROM n`,
  ],
];

/** Each migration makes two tables, with work between them that leaves time to be interrupted. */
const later = (when: number): Migrations[number] => [
  when,
  `CREATE TABLE first_${when} (a); UPDATE bulk SET i = i + 1; CREATE TABLE second_${when} (a)`,
];

/** Numbers from 0 to 1, the same ones for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
}

/** Ends the program a while after it has loaded, and returns the rows that it reported until then. */
async function runAndKill(args: string[], milliseconds: number): Promise<string[]> {
  const child = spawn(process.execPath, [program, ...args], { stdio: ['ignore', 'pipe', 'ignore'] });
  // Listened for from the start, because a child whose migration fails may end by itself before
  // the kill; a later listener would then wait forever.
  const closed = once(child, 'close');
  const lines: string[] = [];
  const output = createInterface(child.stdout).on('line', (line) => lines.push(line));
  // The first line says that the modules are loaded, so the delay is spent on opening and writing,
  // not on starting up.
  await once(output, 'line');
  await pause(milliseconds);
  child.kill('SIGKILL');
  await closed;
  // Without the 'loaded' line.
  return lines.slice(1);
}

/** One installation that is updated, used and killed again and again. */
async function live(folder: string, seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const dbPath = join(folder, 'workspace.db');
  // A copy, because `start` is shared by lives that run at the same time.
  const shipped = [...start];
  const reported: string[] = [];
  const deadline = performance.now() + 10_000;

  for (let version = 1; version <= 6 && performance.now() < deadline; version++) {
    // Every third version cannot migrate and goes back to its backup.
    const broken: Migrations =
      version % 3 === 0 ? [[version * 10 - 1, 'INSERT INTO missing VALUES (1)']] : [];
    for (let count = 0; count < 4; count++) shipped.push(later(version * 10 + count));
    const migrations = writeMigrations(join(folder, `migrations-${version}`), [...shipped, ...broken]);
    reported.push(...(await runAndKill([dbPath, migrations, `1.${version}`], random() * 250)));
    expectWhole(dbPath, shipped, reported);
  }

  initDb(dbPath, {
    appVersion: '2.0',
    migrationsFolder: writeMigrations(join(folder, 'migrations'), shipped),
  });
  closeDb();
  // After all six versions that is 1 + 6 * 4 = 25 migrations.
  expect(expectWhole(dbPath, shipped, reported)).toBe(shipped.length);
}

/** Whole migrations only, every reported row, and no backup that is not one. Returns how many migrations. */
function expectWhole(dbPath: string, shipped: Migrations, reported: string[]): number {
  expect(listBackups(dbPath).every(verifyBackup)).toBe(true);
  const sqlite = new Database(dbPath);
  const column = (sql: string) => sqlite.prepare<[], string>(sql).pluck().all();
  try {
    expect(column('PRAGMA integrity_check')).toEqual(['ok']);
    const applied = [...appliedMigrations(sqlite)];
    // What is applied must be an unbroken beginning of what was shipped, in the same order.
    expect(applied).toEqual(shipped.slice(0, applied.length).map(([when]) => when));
    const tables = column(`SELECT name FROM sqlite_master WHERE name GLOB '*_[0-9]*' AND type = 'table'`);
    // The first migration is skipped, as its tables carry no number and the pattern does not match
    // them.
    const expected = applied.slice(1).flatMap((when) => [`first_${when}`, `second_${when}`]);
    expect(tables.sort()).toEqual(expected.sort());

    // Killed before the first migration was committed, the database has no such tables to ask.
    const rows = new Set(applied.length > 0 ? column('SELECT id FROM left_rows') : []);
    expect(new Set(applied.length > 0 ? column('SELECT id FROM right_rows') : [])).toEqual(rows);
    // Only this direction holds: a kill between commit and report leaves a row that was never
    // reported.
    expect(new Set(reported).difference(rows)).toEqual(new Set());
    return applied.length;
  } finally {
    sqlite.close();
  }
}

it('loses nothing when it is killed at any moment', async () => {
  await Promise.all(
    [1_000_003, 2_000_003, 3_000_017, 4_000_037].map((seed) => live(temporaryFolder(), seed)),
  );
});
