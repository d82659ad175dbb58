/*
 * Checks the schema validation against small in-memory databases, passing two made-up tables in
 * place of the real ones. The SQL of each case creates all or part of what these declare, and the
 * message has to name the first thing missing.
 */
import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { expect, it } from 'vitest';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { validateRfpEmailSchema } from './rfpEmailSchema.ts';

const columns = { id: text('id'), sentTo: text('sent_to'), state: text('state') };
const tables = ['first', 'second'].map((name) =>
  sqliteTable(name, columns, (table) => [index(`idx_${name}`).on(table.id)]),
);
const first = 'CREATE TABLE first (id, sent_to, state); CREATE INDEX idx_first ON first (id);';

it.each([
  [`${first} CREATE TABLE second (id, sent_to, state); CREATE INDEX idx_second ON second (id)`, null],
  [first, 'table second'],
  [`${first} CREATE TABLE second (id)`, 'second.sent_to'],
  [`${first} CREATE TABLE second (state, sent_to, id)`, 'index idx_second'],
])('finds in "%s" missing: %s', (sql, missing) => {
  const { sqlite } = openDatabaseConnection(':memory:');
  sqlite.exec(sql);
  expect(validateRfpEmailSchema(sqlite, tables)).toBe(
    missing && `RFP email database repair is incomplete: missing ${missing}. Restart after updating Tavrin.`,
  );
});

it('says when it could not look', () => {
  const { sqlite } = openDatabaseConnection(':memory:');
  // Makes the first lookup throw, which has to come back as a message rather than an exception.
  sqlite.close();
  expect(validateRfpEmailSchema(sqlite, tables)).toMatch(
    /^RFP email database validation could not complete: .*not open/,
  );
});
