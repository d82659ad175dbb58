/*
 * One cached reader is driven through writes, a rollback and a change of database, while a counter
 * shows how often it really went to the database.
 */
import { expect, test } from 'vitest';
import { getDb, getSetting, upsertSetting } from '#main/db/index.ts';
import { createTestDatabase, useTestDatabase } from '#tests/support/testDatabase.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { keptUntilWrite } from './keptUntilWrite.ts';

useTestDatabase();

test('reads once, and anew after a write, a transaction that was taken back, and in another database', () => {
  const kept = keptUntilWrite<string | null>();
  let reads = 0;
  const read = (key = 'name') =>
    kept(['w', key], () => {
      reads += 1;
      return getSetting('w', key);
    });
  expect([read(), read(), reads]).toEqual([null, null, 1]);
  upsertSetting('w', 'name', 'Ada');
  // Three reads in all: one before the write, one for the new value, one for the other key. The
  // last call finds Ada kept.
  expect([read(), read('other'), read(), reads]).toEqual(['Ada', null, 'Ada', 3]);

  const undone = new Error('taken back');
  const attempt = () =>
    getDb().transaction(() => {
      upsertSetting('w', 'name', 'Bob');
      expect(read()).toBe('Bob');
      throw undone;
    });
  expect(attempt).toThrow(undone);
  // Inside the transaction nothing was kept, so Bob cannot outlive the rollback.
  expect(read()).toBe('Ada');

  const other = createTestDatabase();
  setConnection(other, true);
  expect(read()).toBeNull();
  other.sqlite.close();
});
