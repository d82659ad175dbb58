/*
 * Times the opening of a workspace database that already has its schema and holds 100 MB of data.
 * A first, untimed open creates the file, a bulk table is filled and the database closed, and the
 * same path is then opened again against the clock.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import type { Figure } from './measuring.ts';

const ROWS = 25_000;
/**
 * 25,000 rows of 4,000 bytes make 100,000,000 bytes.
 */
const BYTES_PER_ROW = 4_000;

/** How long start-up waits for a database of 100 MB in which nothing has to change. */
export function run(): Figure[] {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const dbPath = join(folder, 'workspace.db');
  const open = () => openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  try {
    open();
    getSqlite().exec(`
      CREATE TABLE bulk (id INTEGER PRIMARY KEY, content BLOB);
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ROWS})
      INSERT INTO bulk SELECT i, randomblob(${BYTES_PER_ROW}) FROM n`);
    // Without this close the timed call would not start from a closed file.
    closeDb();

    const start = performance.now();
    open();
    const value = performance.now() - start;
    closeDb();
    return [{ name: 'open an unchanged database of 100 MB', value, unit: 'ms', limit: 300 }];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
