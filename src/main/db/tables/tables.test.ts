/*
 * Checks the Drizzle table declarations against a naming rule and against the migrated database.
 * The first two tests walk `schema` and compare TypeScript names with SQL names through
 * `toSqlName`. The last one builds one database from DDL generated out of the declarations, takes
 * another from the test helper, and compares both table by table through `describeTable`.
 */
import type { Database } from 'better-sqlite3';
import { getTableColumns, getTableName, is } from 'drizzle-orm';
import { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { generateSQLiteDrizzleJson, generateSQLiteMigration } from 'drizzle-kit/api';
import { expect, it } from 'vitest';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { schema } from './index.ts';
import { tableNames } from './tableNames.fixture.ts';

/**
 * `workspaceId` gives `workspace_id`. A leading capital would give a leading underscore, so names
 * have to start in lower case.
 */
const toSqlName = (name: string) => name.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

it('registers tables only, each under the name that its SQL name gives', () => {
  for (const [name, table] of Object.entries(schema)) {
    expect(is(table, SQLiteTable), `${name} is a table`).toBe(true);
    expect(getTableName(table)).toBe(toSqlName(name));
    expect(tableNames).toContain(getTableName(table));
  }
});

it('names each column after its field', () => {
  for (const table of Object.values(schema)) {
    for (const [field, column] of Object.entries(getTableColumns(table))) {
      // A column may carry the suffix `_json` that its field leaves out: a field `tags` passes
      // with the column `tags` or `tags_json`.
      expect([toSqlName(field), `${toSqlName(field)}_json`]).toContain(column.name);
    }
  }
});

it('gets from the migrations exactly the tables that are declared', async () => {
  const declared = openDatabaseConnection(':memory:').sqlite;
  const nothing = await generateSQLiteDrizzleJson({});
  const everything = await generateSQLiteDrizzleJson(schema);
  // The step from an empty schema to the full one is the complete DDL, run in the order in which
  // it was generated.
  for (const statement of await generateSQLiteMigration(nothing, everything)) declared.exec(statement);
  const migrated = createTestDatabase().sqlite;

  for (const table of Object.values(schema).map(getTableName)) {
    expect(describeTable(migrated, table)).toEqual(describeTable(declared, table));
  }
});

/** Columns, keys and indexes, without the order in which they were added. */
function describeTable(sqlite: Database, table: string) {
  const rows = (query: string, ...parameters: string[]) =>
    sqlite.prepare<string[], Record<string, unknown>>(query).all(...parameters);
  return {
    table,
    columns: rows(
      'SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(?) ORDER BY name',
      table,
    ),
    foreignKeys: rows(
      'SELECT "table", "from", "to", on_delete FROM pragma_foreign_key_list(?) ORDER BY "from"',
      table,
    ),
    indexes: rows(
      `SELECT i.name, i."unique", i.partial, i.origin, group_concat(c.name) AS columns, m.sql
       FROM pragma_index_list(?) i
       JOIN pragma_index_info(i.name) c
       LEFT JOIN sqlite_master m ON m.name = i.name
       GROUP BY i.name ORDER BY i.name`,
      table,
    ),
  };
}
