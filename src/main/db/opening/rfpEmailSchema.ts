import type { Database } from 'better-sqlite3';
import { getTableName } from 'drizzle-orm';
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { createLogger } from '#main/log/index.ts';
import { schema } from '../tables/index.ts';
import { hasColumn, hasObject } from './catalogue.ts';

const log = createLogger('database');

export interface RfpEmailSchemaHealth {
  ready: boolean;
  /** What is missing, for the owner. */
  error: string | null;
}

const pilotTables = (): SQLiteTable[] =>
  Object.values(schema).filter((table) => getTableName(table).startsWith('rfp_email_'));

/** Null when every table of the pilot has the columns and indexes that it is declared with. */
export function validateRfpEmailSchema(sqlite: Database, tables = pilotTables()): string | null {
  try {
    for (const table of tables) {
      const missing = findMissing(sqlite, table);
      if (missing !== null) {
        return `RFP email database repair is incomplete: missing ${missing}. Restart after updating Tavrin.`;
      }
    }
    return null;
  } catch (error) {
    const message = error instanceof Error && error.message ? error.message : 'unknown database error';
    return `RFP email database validation could not complete: ${message}`;
  }
}

function findMissing(sqlite: Database, table: SQLiteTable): string | null {
  const { name, columns, indexes } = getTableConfig(table);
  if (!hasObject(sqlite, 'table', name)) return `table ${name}`;
  const column = columns.find((declared) => !hasColumn(sqlite, name, declared.name));
  if (column) return `${name}.${column.name}`;
  const index = indexes.find(({ config }) => !hasObject(sqlite, 'index', config.name));
  return index ? `index ${index.config.name}` : null;
}

let problem: string | null = null;

/** A step of the opening; the pilot alone stays off when it finds something. */
export function checkRfpEmailSchema({ sqlite }: { sqlite: Database }): void {
  problem = validateRfpEmailSchema(sqlite);
  if (problem !== null) log.warn({ problem }, 'The RFP e-mail pilot stays off');
}

/** Whether the tables of the RFP e-mail pilot were complete when the database was opened. */
export const rfpEmailSchemaHealth = (): RfpEmailSchemaHealth => ({
  ready: problem === null,
  error: problem,
});
