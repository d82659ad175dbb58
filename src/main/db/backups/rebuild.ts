import { existsSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { isDamage } from '../errors.ts';
import { copyReadable } from './copyReadable.ts';
import { deleteDatabase } from './files.ts';
import { quoted } from '../integrity/brokenTexts.ts';
import { copyRows, settleOrphans, type Gaps, type SchemaObject } from './copyRows.ts';
import { mendTexts } from './mendTexts.ts';

const log = createLogger('database-backup');

/**
 * Writes all that a damaged database holds into a new one. Often the damage is in an index or in the search, which are made
 * anew, and then nothing is lost. Where rows cannot be read, `gaps` says what becomes of them.
 */
export function rebuildDatabase(
  dbPath: string,
  destination: string,
  gaps: Exclude<Gaps, 'completed'> | { olderCopy: string },
): void {
  // Reading a database can change its files, and these are all that is left of it.
  const source = `${dbPath}.reading`;
  try {
    deleteDatabase(source);
    copyReadable(dbPath, source);
    if (existsSync(`${dbPath}-wal`)) copyReadable(`${dbPath}-wal`, `${source}-wal`);
    const { sqlite } = openDatabaseConnection(destination);
    try {
      sqlite.pragma('foreign_keys = OFF');
      // What is interrupted is begun anew. A log would take as much room once more.
      sqlite.pragma('journal_mode = OFF');
      sqlite.prepare('ATTACH ? AS damaged').run(source);
      if (typeof gaps === 'object') sqlite.prepare('ATTACH ? AS older').run(gaps.olderCopy);
      // In no transaction: nothing more can be written in one that has met damage. It reaches the disk as a whole.
      sqlite.pragma('synchronous = OFF');
      copyAll(sqlite, typeof gaps === 'object' ? 'completed' : gaps);
    } finally {
      sqlite.close();
    }
  } finally {
    deleteDatabase(source);
  }
}

function copyAll(sqlite: Database, gaps: Gaps): void {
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
  const tables = objects.filter(({ type, sql }) => type === 'table' && !isVirtual(sql));
  // Where the damage has left an old row beside its newer self, only one of them can stay.
  const isEarly = ({ sql }: SchemaObject) => gaps !== 'refused' && /^create\s+unique\b/i.test(sql);
  create('index', isEarly);
  const completions = tables.map((table) =>
    // Without these the database would be taken for one of an earlier version.
    copyRows(sqlite, table, gaps === 'accepted' && table.name === MIGRATIONS ? 'refused' : gaps),
  );
  if (sqlite.prepare(`SELECT 1 FROM damaged.sqlite_master WHERE name = 'sqlite_sequence'`).get()) {
    sqlite.exec(
      'DELETE FROM main.sqlite_sequence; INSERT INTO main.sqlite_sequence SELECT * FROM damaged.sqlite_sequence',
    );
  }
  create('index', (index) => !isEarly(index));
  // Now the indexes tell which of the older rows a newer one has replaced.
  for (const complete of completions) complete();
  for (const { name } of tables) mendTexts(sqlite, name, gaps);
  if (gaps !== 'refused') settleOrphans(sqlite);
  create('view');
  create('trigger', (trigger) => !isSearch(trigger));
}

const MIGRATIONS = '__migrations';

const isVirtual = (sql: string): boolean => /^create\s+virtual\b/i.test(sql);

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
