/*
 * Looks up tables, indexes and columns in SQLite's own catalogue; `get` returns undefined for no
 * row, so absence is an answer, not an error.
 */
import type { Database } from 'better-sqlite3';

export const hasObject = (sqlite: Database, type: 'table' | 'index', name: string): boolean =>
  sqlite.prepare('SELECT 1 FROM sqlite_master WHERE type = ? AND name = ?').get(type, name) !== undefined;

/** False, too, when there is no such table. */
export const hasColumn = (sqlite: Database, table: string, column: string): boolean =>
  sqlite.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined;
