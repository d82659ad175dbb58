import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Database } from 'better-sqlite3';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('migration');

export const MIGRATIONS_FOLDER = fileURLToPath(new URL('./migrations', import.meta.url));

const Journal = z.object({ entries: z.array(z.object({ tag: z.string(), when: z.number().int() })) });

export interface Migration {
  tag: string;
  /**
   * Its place in the order and its identity: `when` in the journal, where drizzle-kit writes the time
   * of generation. It may be set by hand until the migration has landed, to run it before others; the
   * baseline has an early one that leaves room for that.
   */
  folderMillis: number;
  hash: string;
  sql: string;
}

/** What the folder's journal lists, in the order in which it was written. */
export const readJournal = (migrationsFolder: string) =>
  Journal.parse(JSON.parse(readFileSync(join(migrationsFolder, 'meta', '_journal.json'), 'utf8'))).entries;

/** How many migrations the application ships with: its schema version. */
export function readJournalTotal(migrationsFolder: string): number {
  try {
    return readJournal(migrationsFolder).length;
  } catch (err) {
    log.warn({ err, migrationsFolder }, 'Could not read migration journal — assuming 0 migrations');
    return 0;
  }
}

/** The migrations of a folder in the order in which they apply. */
export function readMigrations(migrationsFolder: string): Migration[] {
  return readJournal(migrationsFolder)
    .map(({ tag, when }) => {
      const sql = readFileSync(join(migrationsFolder, `${tag}.sql`), 'utf8');
      return { tag, folderMillis: when, hash: createHash('sha256').update(sql).digest('hex'), sql };
    })
    .sort((a, b) => a.folderMillis - b.folderMillis);
}

/** The `folderMillis` of every migration that the database records as applied. */
export function appliedMigrations(sqlite: Database): Set<number> {
  const ledger = sqlite.prepare(`SELECT 1 FROM sqlite_master WHERE name = '__migrations'`).get();
  if (!ledger) return new Set();
  return new Set(sqlite.prepare<[], number>('SELECT created_at FROM __migrations').pluck().all());
}

/**
 * Applies every migration that the ledger does not record, each in one transaction with its ledger
 * row. What counts is a migration's own row, not the newest one: a migration may be added with a
 * `when` that lies before others, and must still run on databases that have those.
 */
export function applyMigrations(sqlite: Database, migrations: readonly Migration[]): void {
  sqlite.exec('CREATE TABLE IF NOT EXISTS __migrations (hash TEXT NOT NULL, created_at INTEGER NOT NULL)');
  const applied = appliedMigrations(sqlite);
  for (const migration of migrations) {
    if (!applied.has(migration.folderMillis)) applyMigration(sqlite, migration);
  }
}

/** Records a migration as applied. */
export function recordMigration(sqlite: Database, folderMillis: number, hash: string): void {
  sqlite.prepare('INSERT INTO __migrations (hash, created_at) VALUES (?, ?)').run(hash, folderMillis);
}

function applyMigration(sqlite: Database, { sql, hash, folderMillis, tag }: Migration): void {
  // Dropping a table deletes its rows first, and with foreign keys on, theirs too. The switch has no
  // effect inside a transaction, so the one that drizzle-kit writes into the file is not enough.
  const rebuildsTables = /\bDROP\s+TABLE\b|\bforeign_keys\s*=\s*OFF\b/i.test(sql);
  if (rebuildsTables) sqlite.pragma('foreign_keys = OFF');
  try {
    sqlite
      .transaction(() => {
        if (appliedMigrations(sqlite).has(folderMillis)) return; // by another process, while this one waited
        sqlite.exec(sql);
        const orphans = rebuildsTables ? (sqlite.pragma('foreign_key_check') as unknown[]) : [];
        if (orphans.length > 0) {
          throw new Error(
            `Migration ${tag} would leave ${orphans.length} rows without the row they refer to`,
          );
        }
        recordMigration(sqlite, folderMillis, hash);
      })
      .immediate();
  } finally {
    if (rebuildsTables) sqlite.pragma('foreign_keys = ON');
  }
}
