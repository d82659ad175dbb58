import { closeSync, openSync, writeSync } from 'node:fs';
import { closeDb, getSqlite } from './connection/current.ts';

/** Closes the database and damages a page that nothing reads when the database opens, but everything that copies it. */
export function damagePage(dbPath: string): void {
  getSqlite().exec(`CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('a')`);
  const page = getSqlite().prepare(`SELECT rootpage FROM sqlite_master WHERE name = 'notes'`).pluck().get();
  const pageSize = Number(getSqlite().pragma('page_size', { simple: true }));
  closeDb();
  const file = openSync(dbPath, 'r+');
  writeSync(file, Buffer.alloc(pageSize, 7), 0, pageSize, (Number(page) - 1) * pageSize);
  closeSync(file);
}
