import { closeSync, openSync, writeSync } from 'node:fs';
import { closeDb, getSqlite } from './connection/current.ts';

/** Closes the database. All that writes to the agents also writes to their search, and fails from now on. */
export function damageSearchForm(): void {
  getSqlite().unsafeMode().exec(`UPDATE fts_agents_config SET v = 0 WHERE k = 'version'`);
  closeDb();
}

/** Closes the database and damages a page that nothing reads when the database opens, but everything that copies it. */
export function damagePage(dbPath: string, of: 'rows' | 'an index' | 'the search' = 'rows'): void {
  getSqlite().exec(
    `CREATE TABLE IF NOT EXISTS notes (text TEXT UNIQUE); INSERT OR IGNORE INTO notes VALUES ('a')`,
  );
  const name = { rows: 'notes', 'an index': 'sqlite_autoindex_notes_1', 'the search': 'fts_agents_data' }[of];
  const page = getSqlite().prepare(`SELECT rootpage FROM sqlite_master WHERE name = ?`).pluck().get(name);
  const pageSize = Number(getSqlite().pragma('page_size', { simple: true }));
  closeDb();
  overwritePage(dbPath, Number(page), Buffer.alloc(pageSize, 7));
}

export function overwritePage(
  dbPath: string,
  page: number,
  bytes: Uint8Array,
  offset = 0,
  pageSize = 4096,
): void {
  const file = openSync(dbPath, 'r+');
  writeSync(file, bytes, 0, bytes.length, (page - 1) * pageSize + offset);
  closeSync(file);
}
