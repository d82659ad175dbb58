import { sql } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { openDatabaseConnection } from './openDatabaseConnection.ts';

it('gives no row that could not be committed', () => {
  const { sqlite, db } = openDatabaseConnection(':memory:');
  // As on a full disk, only the commit fails.
  sqlite.exec(`CREATE TABLE rooms (id INTEGER PRIMARY KEY);
    CREATE TABLE cards (id INTEGER PRIMARY KEY, room INTEGER REFERENCES rooms DEFERRABLE INITIALLY DEFERRED)`);
  const add = (room: number) => db.get(sql`INSERT INTO cards (room) VALUES (${room}) RETURNING id`);
  expect(() => add(1)).toThrow('FOREIGN KEY');
  sqlite.exec('INSERT INTO rooms VALUES (1)');
  expect(add(1)).toEqual({ id: 1 });
  expect(sqlite.prepare('SELECT count(*) FROM cards').pluck().get()).toBe(1);
});
