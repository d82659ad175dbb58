/*
 * Measures the time and memory of reading a million rows through querySqlite, with the default
 * limits. A table is generated in a temporary database, closed, and then read by path in this same
 * process, so that the growth of its memory can be taken as the cost.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { querySqlite } from '#main/datasets/engine/querySqlite.ts';
import { DEFAULT_ROW_CAP, DEFAULT_TIMEOUT_MS } from '#main/datasets/limits.ts';
import type { Figure } from './measuring.ts';

const ROWS = 1_000_000;
const MB = 1024 * 1024;

/** The reading that a claim's query does in its own process, done here so that its memory can be seen. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const path = join(folder, 'books.db');
  try {
    // Each note is 100 random bytes in hex, 200 characters, so the notes alone hold about 200 MB.
    new Database(path)
      .exec(
        `CREATE TABLE sales AS WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c LIMIT ${ROWS})
         SELECT n, n / 8.0 AS amount, hex(randomblob(100)) AS note FROM c`,
      )
      .close();
    // Resident memory includes what SQLite allocates natively, which the size of the JavaScript
    // heap would not show.
    const before = process.memoryUsage.rss();
    const start = performance.now();
    const limits = { rowCap: DEFAULT_ROW_CAP, timeoutMs: DEFAULT_TIMEOUT_MS };
    const { rowCount } = querySqlite({ kind: 'sqlite', path, sql: 'SELECT * FROM sales', ...limits });
    // The count shows that the query went through the whole table, without which the time and
    // memory would mean little.
    if (rowCount !== ROWS) throw new Error(`Counted ${rowCount} rows`);
    return [
      { name: 'claim query: 1 M rows, time', value: performance.now() - start, unit: 'ms', limit: 10_000 },
      {
        name: 'claim query: 1 M rows, memory',
        value: (process.memoryUsage.rss() - before) / MB,
        unit: 'MB',
        limit: 200,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
