/*
 * Builds an old `pack_records` table by hand, retires it, and checks which feed cards remain. The
 * five records and two existing cards each stand for one case, and a second call shows that
 * repeating the step is harmless.
 */
import { expect, it } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDb, getSqlite } from '../connection/current.ts';
import { feedItems } from '../tables/index.ts';
import { retirePackRecordsStore } from './packRecords.ts';

useTestDatabase();

it('turns the active records of known types into cards, once', () => {
  const connection = { db: getDb(), sqlite: getSqlite() };
  // Only `a` and `b` should become cards. `b` has a broken payload, no key and no date; `c` has a
  // card already, `d` is archived, and the type of `e` is unknown.
  connection.sqlite.exec(`
    CREATE TABLE pack_records (id, workspace_id, record_type, title, dedup_key, payload, source_run_id, created_at, status);
    INSERT INTO pack_records VALUES
      ('a', 'w', 'rfp_opportunity', 'Signs', 'k1', '{"score":80}', 'r', '2025-01-01', 'active'),
      ('b', 'w', 'rfp_opportunity', 'Broken', NULL, '{', 'r', NULL, 'active'),
      ('c', 'w', 'rfp_opportunity', 'Has a card', 'k2', '{}', 'r', NULL, 'active'),
      ('d', 'w', 'rfp_opportunity', 'Archived', 'k3', '{}', 'r', NULL, 'archived'),
      ('e', 'w', 'gone', 'Unknown', 'k4', '{}', 'r', NULL, 'active')`);
  const card = {
    workspaceId: 'w',
    itemKey: 'k',
    topic: 't',
    headline: 'Kept',
    teaser: '',
    createdAt: '2025',
  };
  // `card` shares the key `k2` with record `c`, so `c` adds nothing. `roll-up` has a scope but no
  // record type, which marks it for deletion.
  getDb()
    .insert(feedItems)
    .values([
      { ...card, id: 'card', recordType: 'rfp_opportunity', dedupKey: 'k2' },
      { ...card, id: 'roll-up', recordScope: 'rfp_opportunity' },
    ])
    .run();

  // The second call finds no table and returns 0.
  expect([retirePackRecordsStore(connection), retirePackRecordsStore(connection)]).toEqual([2, 0]);
  expect(getDb().select().from(feedItems).all()).toMatchObject([
    { id: 'card', headline: 'Kept' },
    { id: 'a', itemKey: 'record:rfp_opportunity:k1', importance: 80, createdAt: '2025-01-01' },
    { id: 'b', itemKey: 'record:rfp_opportunity:b', payload: {} },
  ]);
});
