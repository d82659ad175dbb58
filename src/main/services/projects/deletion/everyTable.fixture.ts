import { getTableColumns, getTableName } from 'drizzle-orm';
import { getTableConfig, type SQLiteColumn, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { getSqlite, schema } from '#main/db/index.ts';

const tables: SQLiteTable[] = Object.values(schema);

/** Columns that hold the id of another row, although no foreign key says so. */
const loosePointers = new Map<SQLiteColumn, SQLiteColumn>([
  [schema.entityVersions.entityId, schema.artifacts.id],
  [schema.artifactAttachments.artifactId, schema.artifacts.id],
]);

/** The columns of a table that point to rows of others, by name. */
function pointersOf(table: SQLiteTable): Map<string, SQLiteColumn> {
  const pointers = new Map<string, SQLiteColumn>();
  for (const column of Object.values(getTableColumns(table) as Record<string, SQLiteColumn>)) {
    const target = loosePointers.get(column);
    if (target) pointers.set(column.name, target);
  }
  for (const { reference } of getTableConfig(table).foreignKeys) {
    const { columns, foreignColumns, foreignTable } = reference();
    if (foreignTable === table) continue;
    foreignColumns.forEach((target, i) => {
      const column = columns[i];
      if (column) pointers.set(column.name, target);
    });
  }
  return pointers;
}

/** Every text names the workspace that it belongs to; rows point to those of their own workspace. */
function valueOf(column: SQLiteColumn, workspaceId: string): string | number {
  const target = pointersOf(column.table as SQLiteTable).get(column.name);
  if (target) return valueOf(target, workspaceId);
  if (column.name === 'workspace_id') return workspaceId;
  return column.getSQLType() === 'text' ? `${workspaceId}:${getTableName(column.table)}.${column.name}` : 1;
}

function insertRow(table: SQLiteTable, workspaceId: string): void {
  const pointers = pointersOf(table);
  const columns = Object.values(getTableColumns(table) as Record<string, SQLiteColumn>).filter(
    (column) =>
      // The store numbers the rows whose key is a number.
      (column.primary && column.getSQLType() === 'text') ||
      pointers.has(column.name) ||
      (column.notNull && !column.hasDefault),
  );
  getSqlite()
    .prepare(
      `INSERT INTO ${getTableName(table)} (${columns.map(({ name }) => `"${name}"`).join(', ')})
       VALUES (${columns.map(() => '?').join(', ')})`,
    )
    .run(columns.map((column) => valueOf(column, workspaceId)));
}

const isOfWorkspaces = (table: SQLiteTable): boolean =>
  'workspaceId' in getTableColumns(table) || pointersOf(table).size > 0;

/** Gives every declared table whose rows belong to a workspace, or to one that does, a row for each. */
export function fillEveryTable(workspaceIds: readonly string[]): void {
  const filled = new Set<SQLiteTable>();
  const fill = (table: SQLiteTable): void => {
    if (filled.has(table)) return;
    filled.add(table);
    for (const target of pointersOf(table).values()) fill(target.table as SQLiteTable);
    for (const workspaceId of workspaceIds) insertRow(table, workspaceId);
  };
  tables.filter(isOfWorkspaces).forEach(fill);
}

/** The rows that belong to a workspace, by table. */
export function rowsByTable(workspaceId: string): Record<string, unknown[]> {
  const found: Record<string, unknown[]> = {};
  for (const name of tables.map(getTableName)) {
    const rows = getSqlite().prepare(`SELECT * FROM ${name}`).all();
    const own = rows.filter((row) => JSON.stringify(row).includes(`"${workspaceId}`));
    if (own.length > 0) found[name] = own;
  }
  return found;
}
