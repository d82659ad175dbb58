/*
 * Checks that the full-text indexes follow the tables they are built from, against real SQLite
 * databases. A table of cases takes each index through insert, update and delete, writing to the
 * source table alone and reading the index alone, so the step between them has to happen inside
 * the database. The other two tests cover what the general round leaves open: which feed cards are
 * searchable, and whether the entries still belong to the right rows after the database was
 * compacted. The word "heron" marks the old text and "egret" the new one throughout.
 */
import { eq, getTableName, type SQL } from 'drizzle-orm';
import type { SQLiteTable, SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { expect, it } from 'vitest';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import * as tables from './all.ts';

/**
 * One fixed instant for every required time, so that nothing here depends on the clock.
 */
const now = '2026-01-01T00:00:00.000Z';
/**
 * Required columns shared by many tables. Not every table has all of them: `feed_items`, for
 * example, has neither `updatedAt` nor `lastModified`, and the insert passes over keys that are no
 * columns.
 */
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };

/**
 * The word lies deep in the JSON, at blocks[0].content[0].text, as in a stored block document.
 */
const documentSaying = (text: string) =>
  JSON.stringify({
    schemaVersion: 1,
    blocks: [
      { id: 'a', type: 'paragraph', props: {}, content: [{ type: 'text', text, styles: {} }], children: [] },
    ],
  });

/**
 * The tests address single rows by `id`, so a table without that column does not fit the cases.
 */
type Searchable = SQLiteTable & { id: SQLiteColumn };
/**
 * `values` must put "heron" into a searched column, and `changed` must replace it there with
 * "egret"; otherwise the old word would still be found after the update.
 */
type Case = [index: string, table: Searchable, values: object, changed: object];

const content = documentSaying('heron');
const claim = { ...row, predicate: 'uses', lastReinforcedAt: now };
/**
 * `recordType` has to be set, because cards without one are not searched. `dedupKey` stays null,
 * and SQLite counts nulls as distinct in a unique index, so several cards of the same type can be
 * stored side by side.
 */
const card = { ...row, itemKey: 'k', topic: 't', headline: 'Heron', teaser: 'T', recordType: 'room_result' };

it.each<Case>([
  ['fts_playbooks', tables.playbooks, { ...row, name: 'Heron' }, { name: 'Egret' }],
  ['fts_agents', tables.agents, { ...row, name: 'Ada', role: 'Heron' }, { role: 'Egret' }],
  [
    'fts_artifacts',
    tables.artifacts,
    { ...row, name: 'A', type: 'note', content, contentFormat: 'blocknote' },
    { content: documentSaying('egret') },
  ],
  [
    'fts_knowledge_docs',
    tables.knowledgeDocs,
    { ...row, title: 'A', content, contentFormat: 'blocknote', contentOriginal: 'heron' },
    { content: documentSaying('egret') },
  ],
  ['fts_todos', tables.todos, { ...row, title: 'Heron' }, { title: 'Egret' }],
  [
    'fts_skills',
    tables.skills,
    { ...row, name: 'A', instructions: content, instructionsFormat: 'blocknote' },
    { instructions: documentSaying('egret') },
  ],
  [
    'fts_memory_items',
    tables.memoryItems,
    { ...row, type: 'pattern', source: 's', content: 'heron' },
    { content: 'egret' },
  ],
  [
    'fts_connections',
    tables.connections,
    { ...row, name: 'Heron', type: 'x', config: {} },
    { name: 'Egret' },
  ],
  [
    'fts_knowledge_entities',
    tables.knowledgeEntities,
    { ...row, type: 'topic', canonicalName: 'A', aliases: '["heron"]', lastSeenAt: now },
    { aliases: '["egret"]' },
  ],
  ['fts_knowledge_claims', tables.knowledgeClaims, { ...claim, statement: 'heron' }, { statement: 'egret' }],
  [
    'fts_datasets',
    tables.datasets,
    { ...row, name: 'Heron', scopeKind: 'run', storagePath: 'p' },
    { name: 'Egret' },
  ],
  ['fts_feed_records', tables.feedItems, card, { headline: 'Egret' }],
])('keeps %s in step with its table', (index, table, values, changed) => {
  const { sqlite, db } = createTestDatabase();
  // The index name is put into the text because SQL cannot bind identifiers; it comes from the
  // cases above. `pluck` gives bare ids instead of row objects.
  const search = (word: string) =>
    sqlite.prepare(`SELECT id FROM ${index} WHERE ${index} MATCH ?`).pluck().all(word);
  const isOne: SQL = eq(table.id, 'one');

  db.insert(table)
    .values([
      { ...values, id: 'one' },
      { ...values, id: 'two', itemKey: 'other' },
    ])
    .run();
  expect(search('heron')).toEqual(['one', 'two']);
  db.update(table).set(changed).where(isOne).run();
  // Both directions matter: the new word must be found, and the old one must be gone for this row
  // alone. For `knowledge_docs` it also shows that `contentOriginal` is not searched, since that
  // column still says "heron" after the update.
  expect([search('heron'), search('egret')]).toEqual([['two'], ['one']]);
  db.delete(table).where(isOne).run();
  expect([search('heron'), search('egret')]).toEqual([['two'], []]);
  expect(
    sqlite
      .prepare(`SELECT count(*) FROM ${getTableName(table)}`)
      .pluck()
      .get(),
  ).toBe(1);
});

it('searches only in the records that the feed shows, and in the texts of their payload', () => {
  const { sqlite, db } = createTestDatabase();
  const { feedItems } = tables;
  const search = (word: string) =>
    sqlite.prepare('SELECT id FROM fts_feed_records WHERE fts_feed_records MATCH ?').pluck().all(word);
  db.insert(feedItems)
    .values([
      { ...card, id: 'record', payload: { agency: { name: 'Harbour Board' }, score: 5 } },
      { ...card, id: 'briefing', itemKey: 'b', recordType: null },
      { ...card, id: 'dismissed', itemKey: 'd', state: 'dismissed' },
    ])
    .run();
  // All three headlines say "Heron", yet the briefing has no record type and the third card is
  // dismissed. In the payload, "Harbour" is a value and is found, even one level down, while
  // "agency" is a key and is not.
  expect([search('heron'), search('harbour'), search('agency')]).toEqual([['record'], ['record'], []]);

  // A change of state alone must take a card out of the index and bring another in, though no text
  // changes.
  db.update(feedItems).set({ state: 'dismissed' }).where(eq(feedItems.id, 'record')).run();
  db.update(feedItems).set({ state: 'active' }).where(eq(feedItems.id, 'dismissed')).run();
  expect(search('heron')).toEqual(['dismissed']);

  // Raw SQL gets text into the column that is no JSON. SQLite's JSON functions raise an error on
  // such text, so without a check for validity the update itself could fail; the card has to stay
  // findable by its headline.
  sqlite.exec(`UPDATE feed_items SET payload = 'no JSON' WHERE id = 'dismissed'`);
  expect(search('heron')).toEqual(['dismissed']);
});

it('finds its entries again in a compacted copy, and ranks a name above a mention', () => {
  const { sqlite, db } = createTestDatabase();
  const skill = { ...row, description: 'Long talk about nothing much at all, and then of a heron' };
  db.insert(tables.skills)
    .values([
      { ...skill, id: 'gone', name: 'A' },
      { ...skill, id: 'mention', name: 'B' },
      { ...skill, id: 'name', name: 'Heron' },
    ])
    .run();
  // Leaves a gap before the two remaining rows. VACUUM may renumber the rowids of a table without
  // an INTEGER PRIMARY KEY, for example 2 and 3 to 1 and 2, and an index that relied on the old
  // numbers would then point at the wrong rows.
  db.delete(tables.skills).where(eq(tables.skills.id, 'gone')).run();
  const path = `${temporaryFolder()}/copy.db`;
  sqlite.exec(`VACUUM INTO '${path}'`);

  const copy = openDatabaseConnection(path);
  const search = (word: string) =>
    copy.sqlite.prepare('SELECT id FROM fts_skills WHERE fts_skills MATCH ? ORDER BY rank').pluck().all(word);
  // "mention" was stored before "name", so the order of insertion cannot explain this result; the
  // rank must.
  expect(search('heron')).toEqual(['name', 'mention']);
  copy.sqlite.exec('VACUUM');
  // Without a condition this changes both rows. The description is emptied too, as that is where
  // "mention" has its "heron". The old words vanish only if the entries still match their rows
  // after the second compaction.
  copy.db.update(tables.skills).set({ name: 'Egret', description: '' }).run();
  expect([search('heron'), search('egret')]).toEqual([[], ['mention', 'name']]);
  copy.sqlite.close();
});
