import { createLogger } from '#main/log/index.ts';
import { appliedMigrations, readJournal, readMigrations, recordMigration } from '../migrator.ts';
import { hasColumn } from './catalogue.ts';
import type { Opening } from './steps.ts';

const log = createLogger('database');

const IDENTIFIER = '(`[^`]+`|"[^"]+"|\\[[^\\]]+\\]|\\w+)';
const ADD_COLUMN = new RegExp(`^ALTER\\s+TABLE\\s+${IDENTIFIER}\\s+ADD\\s+(?:COLUMN\\s+)?${IDENTIFIER}`, 'i');

const unquote = (identifier: string): string => identifier.replace(/^[`"[]|[`"\]]$/g, '');

/** The columns that a migration adds; null when it does anything else. */
function addedColumns(sql: string): { table: string; column: string }[] | null {
  const statements = sql
    .replace(/--.*$/gm, '')
    .split(';')
    .map((statement) => statement.trim())
    .filter((statement) => statement !== '');
  const columns = statements.map((statement) => {
    const [, table, column] = ADD_COLUMN.exec(statement) ?? [];
    return table && column ? { table: unquote(table), column: unquote(column) } : null;
  });
  return columns.length > 0 && columns.every((column) => column !== null) ? columns : null;
}

/**
 * Earlier builds added some columns without recording the migration that adds them, which would fail
 * on them. Records such migrations as applied.
 */
export function fixupPendingAlterColumns({
  sqlite,
  migrationsFolder,
}: Pick<Opening, 'sqlite' | 'migrationsFolder'>): void {
  const applied = appliedMigrations(sqlite);
  const isPending = (folderMillis: number) => !applied.has(folderMillis);
  // Nothing to compare with in a new database, and nothing to do in most others.
  if (applied.size === 0 || !readJournal(migrationsFolder).some(({ when }) => isPending(when))) return;

  for (const { folderMillis, tag, sql } of readMigrations(migrationsFolder)) {
    if (!isPending(folderMillis)) continue;
    if (addedColumns(sql)?.every(({ table, column }) => hasColumn(sqlite, table, column))) {
      recordMigration(sqlite, folderMillis, `fixup_${tag}`);
      log.info({ tag }, 'The columns of this migration were there already; it is recorded as applied');
    }
  }
}
