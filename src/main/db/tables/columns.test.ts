/*
 * Checks that the JSON columns survive a round trip through SQLite, and that text of the wrong
 * shape reads as an empty list or record instead of throwing.
 */
import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { expect, it } from 'vitest';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { jsonList, jsonRecord } from './columns.ts';

const notes = sqliteTable('notes', {
  id: text('id').primaryKey(),
  tags: jsonList('tags').notNull().default([]),
  fields: jsonRecord('fields'),
});

it('writes lists and records as JSON and reads whatever is neither as an empty one', () => {
  const { sqlite, db } = openDatabaseConnection(':memory:');
  sqlite.exec('CREATE TABLE notes (id TEXT PRIMARY KEY, tags TEXT NOT NULL, fields TEXT)');
  // The table above declares no default for tags, so the `[]` has to come from drizzle's insert.
  db.insert(notes).values({ id: 'defaults' }).run();
  db.insert(notes)
    .values({ id: 'given', tags: ['a'], fields: { b: 1 } })
    .run();
  // Raw SQL bypasses `toDriver`. In 'swapped' both texts parse, but the object fails the list's
  // check and the array the record's.
  sqlite.exec(`INSERT INTO notes VALUES ('text', 'no JSON', 'no JSON'), ('swapped', '{"a":1}', '[1]')`);

  expect(db.select().from(notes).all()).toEqual([
    { id: 'defaults', tags: [], fields: null },
    { id: 'given', tags: ['a'], fields: { b: 1 } },
    { id: 'text', tags: [], fields: {} },
    { id: 'swapped', tags: [], fields: {} },
  ]);
  expect(sqlite.prepare(`SELECT tags || fields FROM notes WHERE id = 'given'`).pluck().get()).toBe(
    '["a"]{"b":1}',
  );
});
