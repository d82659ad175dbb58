/*
 * Counts the rows of a table, or tells whether there is one, where all conditions hold; without
 * conditions every row counts.
 */
import { and, count, sql, type SQL } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { getDb } from '#main/db/index.ts';

export const countRows = (table: SQLiteTable, ...conditions: SQL[]): number =>
  getDb()
    .select({ rows: count() })
    .from(table)
    .where(and(...conditions))
    .get()?.rows ?? 0;

/**
 * Stops at the first match instead of counting.
 */
export const hasRow = (table: SQLiteTable, ...conditions: SQL[]): boolean =>
  getDb()
    .select({ one: sql`1` })
    .from(table)
    .where(and(...conditions))
    .limit(1)
    .get() !== undefined;
