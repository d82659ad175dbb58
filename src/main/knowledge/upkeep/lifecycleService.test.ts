/*
 * Tests the sweeps through lifecycleService against a real database, with a clock that the cases
 * move by hand. Upkeep is stamped as switched on at day 0 for workspace w before each case, so
 * ages count from there at the earliest. Rows are inserted directly, which lets a case set any
 * status, date or authority, and the results are read back from the tables.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  getDb,
  getSqlite,
  knowledgeClaims,
  knowledgeEntities,
  knowledgeProjections,
  memoryItems,
  timestamp,
} from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { KnowledgeClaim } from '../graph/claims.ts';
import type { KnowledgeEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { MS_PER_DAY } from './ageing.ts';
import { lifecycleService as upkeep } from './lifecycleService.ts';

useTestDatabase();

const day = (n: number) => timestamp(Date.UTC(2026, 0, 1) + n * MS_PER_DAY);
const row = { workspaceId: 'w', createdAt: day(0), updatedAt: day(0) };

function addClaims(claims: Record<string, Partial<KnowledgeClaim>>): void {
  const claim = { ...row, predicate: 'p', statement: 'S', lastReinforcedAt: day(0) };
  // The fields of the single case come last and override the shared ones, the workspace included.
  const rows = Object.entries(claims).map(([id, own]) => ({ id, ...claim, ...own }));
  getDb().insert(knowledgeClaims).values(rows).run();
}

function addEntities(entities: Record<string, Partial<KnowledgeEntity>>): void {
  const entity = { ...row, type: 'person' as const, canonicalName: 'E', lastSeenAt: day(0) };
  const rows = Object.entries(entities).map(([id, own]) => ({ id, ...entity, ...own }));
  getDb().insert(knowledgeEntities).values(rows).run();
}

/**
 * Ordered by rowid, so the ids come back in the order in which the rows were inserted.
 */
const idsOf = (query: string) => getSqlite().prepare(`SELECT id FROM ${query} ORDER BY rowid`).pluck().all();
const confidenceOf = (id: string) => knowledgeCore.getClaim(id)?.confidence;

beforeEach(() => {
  // Only Date is faked. Real timers keep running, so awaited work is not held up.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(day(0)) });
  upkeep.ensureEnabledStamp('w');
});
afterEach(() => vi.useRealTimers());

// Sixty nightly sweeps and a single one on day 60 must end alike, since the steps follow from
// completed periods and not from the number of sweeps.
it.each([
  ['every night', 1],
  ['once', 60],
])('takes one step for each full period, swept %s', async (_case, nights) => {
  addClaims({
    plain: {},
    ancient: { lastReinforcedAt: day(-400) },
    young: { lastReinforcedAt: day(31) },
    edge: { confidence: 0.3 },
    weak: { confidence: 0.05 },
    confirmed: { confidence: 0.2, authority: 'user_confirmed' },
    foreign: { workspaceId: 'other' },
    undated: { lastReinforcedAt: 'once' },
  });
  for (let night = nights; night <= 60; night += nights) {
    vi.setSystemTime(day(night));
    // Called again each night as the scheduler may do. It must keep the first stamp, or the ages
    // would start anew.
    upkeep.ensureEnabledStamp('w');
    await upkeep.decayConfidence('w');
  }
  const ids = ['plain', 'ancient', 'young', 'edge', 'weak', 'confirmed', 'foreign', 'undated'];
  // By day 60 two periods of 30 days are complete, so plain goes from 0.8 to 0.7. So does ancient,
  // whose age counts only from day 0, while young is 29 days old and keeps 0.8. At exactly 0.2
  // edge stays active; weak is lifted to the floor of 0.1, which is below 0.2, and is archived.
  expect(ids.map(confidenceOf)).toEqual([0.7, 0.7, 0.8, 0.2, 0.1, 0.2, 0.8, 0.8]);
  expect(idsOf(`knowledge_claims WHERE status = 'archived'`)).toEqual(['weak']);
});

it('reports nothing for a sweep that was cut short, and takes no step twice', async () => {
  getDb().transaction(() => {
    for (let n = 0; n < 2100; n++) addClaims({ [`c${n}`]: {} });
  });
  // Rows are committed 2000 at a time, so the failure at c2050 undoes only the second batch and c0
  // keeps its first step.
  getSqlite().exec(`CREATE TRIGGER full BEFORE UPDATE ON knowledge_claims WHEN old.id = 'c2050'
    BEGIN SELECT RAISE(ABORT, 'full'); END`);
  vi.setSystemTime(day(30));
  expect(await upkeep.decayConfidence('w')).toEqual({ affected: 0 });
  getSqlite().exec('DROP TRIGGER full');
  await upkeep.decayConfidence('w');
  // One step of 0.05 from 0.8. The sweep was noted before its work, so the second one on the same
  // day finds no new period.
  expect(confidenceOf('c0')).toBe(0.75);
});

it('disputes all claims of a group that disagrees, but never a company fact', async () => {
  addEntities({ a: {}, b: {} });
  const of = (predicate: string, objectValue: string | null) => ({
    subjectEntityId: 'a',
    predicate,
    objectValue,
  });
  addClaims({
    one: of('terms', '30'),
    two: of('terms', '30'),
    three: of('terms', '60'),
    absent: of('note', null),
    blank: of('note', ''),
    agreeing: of('city', 'Oslo'),
    agreeingToo: of('city', 'Oslo'),
    retired: { ...of('city', 'Bergen'), status: 'superseded' },
    elsewhere: { ...of('city', 'Rome'), subjectEntityId: 'b' },
    confirmed: { ...of('size', '12'), authority: 'user_confirmed' },
    rumour: of('size', '40'),
    alone: { objectValue: '1' },
    aloneToo: { objectValue: '2' },
  });
  // The five are the three claims on terms and the two on note, where null and an empty text count
  // as different values. Bergen is no longer active, Rome belongs to another subject, and rumour
  // stands alone once the confirmed claim is left out. Claims without a subject are not compared.
  expect(await upkeep.reviewContradictions('w')).toEqual({ flagged: 5 });
  expect(idsOf(`knowledge_claims WHERE status = 'disputed'`)).toEqual([
    'one',
    'two',
    'three',
    'absent',
    'blank',
  ]);
});

it('flags the pages that cite an archived or superseded claim', async () => {
  addClaims({
    live: {},
    archived: { status: 'archived' },
    old: { status: 'superseded' },
    moot: { status: 'disputed' },
  });
  const page = { workspaceId: 'w', kind: 'topic' as const, title: 'T', body: 'B', generatedAt: day(0) };
  const ids = ['damaged', 'live', 'archived', 'old', 'moot'];
  getDb()
    .insert(knowledgeProjections)
    .values(ids.map((id) => ({ ...page, id, key: id, sourceClaimIds: ['live', id] })))
    .run();
  // Broken JSON is read as an empty list, so one damaged page does not make the statement fail for
  // the others.
  getSqlite().exec(`UPDATE knowledge_projections SET source_claim_ids = '[' WHERE id = 'damaged'`);
  expect(await upkeep.flagStaleProjections('w')).toEqual({ flagged: 2 });
  expect(idsOf('knowledge_projections WHERE stale')).toEqual(['archived', 'old']);
  // Pages that are already stale are not counted again.
  expect(await upkeep.flagStaleProjections('w')).toEqual({ flagged: 0 });
});

it('retires the entities that nothing has used within the lease', async () => {
  addEntities({
    unused: { createdAt: day(-400) },
    twice: { mentionCount: 2 },
    affirmed: { affirmedAt: day(0) },
    fact: { authority: 'observed' },
    retrieved: { lastRetrievedAt: day(1) },
    neverSwitchedOn: { workspaceId: 'other' },
  });
  // Although unused was created 400 days earlier, its lease of 90 days runs from the stamp at day
  // 0: it survives day 89 and ends on day 90. The entity retrieved on day 1 has one day left, and
  // the workspace without a stamp retires nothing.
  vi.setSystemTime(day(89));
  expect(await upkeep.gcUnusedEntities('w')).toEqual({ archived: 0 });
  vi.setSystemTime(day(90));
  for (const workspaceId of ['w', 'other']) await upkeep.gcUnusedEntities(workspaceId);
  expect(idsOf(`knowledge_entities WHERE status = 'stale'`)).toEqual(['unused']);
});

it('lets volatile memories fade, and switches off only those that were never used', async () => {
  const item = { ...row, type: 'episodic' as const, content: 'C', source: 's' };
  getDb()
    .insert(memoryItems)
    .values([
      { ...item, id: 'unused' },
      { ...item, id: 'weak', type: 'pattern', confidence: 0.22, createdAt: day(50) },
      { ...item, id: 'used', usageCount: 1, confidence: 0.2 },
      { ...item, id: 'recent', createdAt: day(1) },
      { ...item, id: 'lasting', type: 'preference' },
    ])
    .run();
  vi.setSystemTime(day(90));
  // Claims and memories note their sweeps under separate keys, so this one must not use up the
  // steps of the memories.
  await upkeep.decayConfidence('w');
  expect(await upkeep.decayAndGcMemoryItems('w')).toEqual({ decayed: 2, archived: 2 });
  expect(await upkeep.decayAndGcMemoryItems('w')).toEqual({ decayed: 0, archived: 0 });
  const items = getDb().select().from(memoryItems).all();
  // Three periods take unused from 1 to 0.85, and its lease is over. One period takes weak from
  // 0.22 to 0.17, below the threshold. The used item would fall to 0.05 but stops at 0.1, and
  // recent, 89 days old, loses two steps.
  expect(items.map(({ confidence }) => confidence)).toEqual([0.85, 0.17, 0.1, 0.9, 1]);
  expect(idsOf('memory_items WHERE NOT enabled')).toEqual(['unused', 'weak']);
});
