/*
 * Checks how an opened connection treats statements that come through drizzle: a write that
 * returns a row must report a failed commit, and a kept statement must fit each new call. Each
 * test has an in-memory database to itself.
 */
import { sql } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { openDatabaseConnection } from './openDatabaseConnection.ts';

it('gives no row that could not be committed', () => {
  const { sqlite, db } = openDatabaseConnection(':memory:');
  // As on a full disk, only the commit fails.
  sqlite.exec(`CREATE TABLE rooms (id INTEGER PRIMARY KEY);
    CREATE TABLE cards (id INTEGER PRIMARY KEY, room INTEGER REFERENCES rooms DEFERRABLE INITIALLY DEFERRED)`);
  const add = (room: number) => db.get(sql`INSERT INTO cards (room) VALUES (${room}) RETURNING id`);
  // Room 1 does not exist yet, but the deferred key is checked at the commit, so the insert itself
  // still yields a row.
  expect(() => add(1)).toThrow('FOREIGN KEY');
  sqlite.exec('INSERT INTO rooms VALUES (1)');
  expect(add(1)).toEqual({ id: 1 });
  expect(sqlite.prepare('SELECT count(*) FROM cards').pluck().get()).toBe(1);
});

it('answers a query that comes again in the form that is asked for, from the tables as they are now', () => {
  const { sqlite, db } = openDatabaseConnection(':memory:');
  sqlite.exec('CREATE TABLE rooms (id INTEGER PRIMARY KEY); INSERT INTO rooms VALUES (1)');
  const rooms = sql`SELECT * FROM rooms`;
  // All three share one kept statement; the last call would get `[[1]]` if `values` left it in raw
  // mode.
  expect([db.all(rooms), db.values(rooms), db.all(rooms)]).toEqual([[{ id: 1 }], [[1]], [{ id: 1 }]]);
  sqlite.exec("ALTER TABLE rooms ADD COLUMN name TEXT DEFAULT 'Inbox'");
  expect([db.get(rooms), db.values(rooms)]).toEqual([{ id: 1, name: 'Inbox' }, [[1, 'Inbox']]]);
});
