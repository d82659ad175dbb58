/*
 * Counts a table's rows that meet the condition, or all of them when it is undefined.
 */
import { count, type SQL } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { getDb } from './connection/current.ts';

export const rowCount = (table: SQLiteTable, condition: SQL | undefined): number =>
  getDb().select({ rows: count() }).from(table).where(condition).get()?.rows ?? 0;
