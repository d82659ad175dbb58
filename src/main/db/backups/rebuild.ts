import { copyFileSync, existsSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { isDamage } from '../errors.ts';
import { deleteDatabase } from './files.ts';

const log = createLogger('database-backup');

interface SchemaObject {
  type: string;
  name: string;
  sql: string;
}

/**
 * Writes all that a damaged database holds into a new one. Often the damage is in an index or in the search, which are made
 * anew, and then nothing is lost. Fails where a single row cannot be read: half a workspace looks like a whole one.
 */
export function rebuildDatabase(dbPath: string, destination: string): void {
  // Reading a database can change its files, and these are all that is left of it.
  const source = `${dbPath}.reading`;
  try {
    deleteDatabase(source);
    copyFileSync(dbPath, source);
    if (existsSync(`${dbPath}-wal`)) copyFileSync(`${dbPath}-wal`, `${source}-wal`);
    const { sqlite } = openDatabaseConnection(destination);
    try {
      sqlite.pragma('foreign_keys = OFF');
      // What is interrupted is begun anew. A log would take as much room once more.
      sqlite.pragma('journal_mode = OFF');
      sqlite.prepare('ATTACH ? AS damaged').run(source);
      sqlite.transaction(copyAll)(sqlite);
      sqlite.exec('DETACH damaged');
    } finally {
      sqlite.close();
    }
  } finally {
    deleteDatabase(source);
  }
}

function copyAll(sqlite: Database): void {
  const objects = sqlite
    .prepare<[], SchemaObject>(
      `SELECT s.type, s.name, s.sql FROM damaged.sqlite_master s
       LEFT JOIN pragma_table_list t ON t.schema = 'damaged' AND t.name = s.name
       WHERE s.sql IS NOT NULL AND s.name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND t.type IS NOT 'shadow'`,
    )
    .all();
  const isSearch = ({ sql }: SchemaObject) => /\bfts5?_|\busing\s+fts5\b/i.test(sql);
  const create = (type: string, fits: (object: SchemaObject) => boolean = () => true) => {
    for (const object of objects) if (object.type === type && fits(object)) sqlite.exec(object.sql);
  };
  create('table');
  for (const { type, name, sql } of objects)
    if (type === 'table' && isVirtual(sql)) copySettings(sqlite, name);
  // These fill the search with each row.
  create('trigger', isSearch);
  for (const { type, name, sql } of objects) {
    if (type === 'table' && !isVirtual(sql)) copyRows(sqlite, name);
  }
  if (sqlite.prepare(`SELECT 1 FROM damaged.sqlite_master WHERE name = 'sqlite_sequence'`).get()) {
    sqlite.exec(
      'DELETE FROM main.sqlite_sequence; INSERT INTO main.sqlite_sequence SELECT * FROM damaged.sqlite_sequence',
    );
  }
  create('index');
  create('view');
  create('trigger', (trigger) => !isSearch(trigger));
}

const isVirtual = (sql: string): boolean => /^create\s+virtual\b/i.test(sql);

const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`;

/** What a search makes of a match in a title stands in no statement that creates it. */
function copySettings(sqlite: Database, search: string): void {
  try {
    sqlite.exec(
      `INSERT INTO main.${quoted(search)} (${quoted(search)}, rank)
       SELECT k, v FROM damaged.${quoted(`${search}_config`)} WHERE k <> 'version'`,
    );
  } catch (err) {
    if (!isDamage(err)) throw err;
    log.warn({ err, search }, 'The settings of a search are lost; it finds the same in another order');
  }
}

/** By the table itself: its indexes may be what is damaged. */
function copyRows(sqlite: Database, table: string): void {
  const columns = sqlite
    .prepare<[string], string>(`SELECT name FROM pragma_table_info(?, 'damaged')`)
    .pluck()
    .all(table)
    .map(quoted);
  // The search knows a row by this number.
  const all = ['rowid', ...columns].join();
  sqlite.exec(
    `INSERT INTO main.${quoted(table)} (${all}) SELECT ${all} FROM damaged.${quoted(table)} NOT INDEXED`,
  );
}
