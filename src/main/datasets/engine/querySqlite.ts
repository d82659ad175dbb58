/*
 * Runs one statement on a SQLite file opened read-only, and gives the first rows with the count of
 * them all.
 */
import Database from 'better-sqlite3';
import type { DatasetRow } from '#shared/schemas/dataset.ts';
import { jsonSafeRow } from '../jsonSafe.ts';

export interface SqliteJob {
  kind: 'sqlite';
  path: string;
  sql: string;
  rowCap: number;
  timeoutMs: number;
}

/** Counts every row, and keeps the first. */
export function querySqlite({ path, sql, rowCap, timeoutMs }: SqliteJob): {
  rows: DatasetRow[];
  rowCount: number;
} {
  const database = new Database(path, { readonly: true, fileMustExist: true, timeout: timeoutMs });
  try {
    database.pragma('query_only = ON');
    const rows: DatasetRow[] = [];
    let rowCount = 0;
    for (const row of database.prepare<[], object>(sql).safeIntegers().iterate()) {
      // With a `rowCap` of 2 and 5 result rows, 2 are kept while `rowCount` still ends at 5.
      if (++rowCount <= rowCap) rows.push(jsonSafeRow(row));
    }
    return { rows, rowCount };
  } finally {
    database.close();
  }
}
