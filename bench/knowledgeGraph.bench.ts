/*
 * Measures writes and maintenance sweeps on a knowledge graph of 10,000 entities, 50,000 claims
 * and 2,000 pages. The graph is written directly in SQL, and the cases then run one after another
 * on the same data. Their order therefore counts: the sweeps also see what the upserts and new
 * claims have added, and the retiring of entities comes after the other sweeps. Only the merge
 * candidates come from a list in memory.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { knowledgeCore, lifecycleService } from '#main/knowledge/index.ts';
import { findMergeCandidates } from '#main/knowledge/upkeep/findMergeCandidates.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const ENTITIES = 10_000;
const CLAIMS = 50_000;
const PAGES = 2000;
const LONG_AGO = '2020-01-01T00:00:00.000Z';

/**
 * Opens an INSERT with a table of the numbers 1 to `to`, so that SQLite makes the rows itself
 * instead of being called for each.
 */
const counter = (to: number) =>
  `WITH RECURSIVE counter(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counter WHERE n < ${to})`;

function upsertMany(): void {
  for (let n = 0; n < 500; n++) {
    // Every other one is known.
    const canonicalName = n % 2 ? `Customer ${n * 20}` : `Newcomer ${n}`;
    knowledgeCore.upsertEntity({ workspaceId: 'w', type: 'organization', canonicalName });
  }
}

function writeMany(): void {
  for (let n = 1; n <= 500; n++) {
    // Entities e1 to e500 already have claims under p1, so each new claim meets older ones on the
    // same subject and predicate.
    knowledgeCore.writeClaim({ workspaceId: 'w', subjectEntityId: `e${n}`, predicate: 'p1', statement: 'S' });
  }
}

/** Writing into a graph that has grown for years, and the nightly sweeps with every claim due. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    // Every entity gets five claims, 10,000 numbers apart. As 10,000 leaves 1 when divided by 3,
    // their predicates rotate: e1 has claims 10000 (p1), 20000 (p2), 30000 (p0), 40000 (p1) and
    // 50000 (p2), so p1 and p2 each occur twice with different values. Page n cites claims n and n
    // × 20, at most 40,000, so both exist.
    connection.sqlite.exec(`
      ${counter(ENTITIES)} INSERT INTO knowledge_entities
        (id, workspace_id, type, canonical_name, aliases, created_at, updated_at, last_seen_at)
      SELECT 'e' || n, 'w', 'organization', 'Customer ' || n, json_array('C' || n), '${LONG_AGO}', '', '' FROM counter;
      ${counter(CLAIMS)} INSERT INTO knowledge_claims
        (id, workspace_id, subject_entity_id, predicate, object_value, statement, created_at, updated_at, last_reinforced_at)
      SELECT 'c' || n, 'w', 'e' || (n % ${ENTITIES} + 1), 'p' || (n % 3), n, 'Pays in ' || n || ' days', '', '', '${LONG_AGO}'
      FROM counter;
      ${counter(PAGES)} INSERT INTO knowledge_projections
        (id, workspace_id, kind, key, title, body, source_claim_ids, generated_at)
      SELECT n, 'w', 'entity', 'e' || n, '', '', json_array('c' || n, 'c' || (n * 20)), '' FROM counter`);
    // Must be set before the sweeps run; 86,400,000 ms are one day, so the stamp lies 100 days
    // back.
    lifecycleService.ensureEnabledStamp('w', new Date(Date.now() - 100 * 86_400_000).toISOString());
    // These names differ in their number alone, and the type is the same throughout.
    const alike = Array.from({ length: 2000 }, (_, n) => ({
      id: `e${n}`,
      type: 'organization' as const,
      canonicalName: `Print Shop ${n} Inc`,
      aliases: [],
      mentionCount: 1,
      confidence: 0,
    }));

    const cases = [
      ['500 upserts over 10,000 entities', 2000, upsertMany],
      ['500 claims among 50,000', 1000, writeMany],
      ['decay of 50,000 claims', 1000, () => lifecycleService.decayConfidence('w')],
      ['contradictions among 50,000 claims', 1000, () => lifecycleService.reviewContradictions('w')],
      ['stale pages among 2,000', 1000, () => lifecycleService.flagStaleProjections('w')],
      ['retiring 10,000 entities', 1000, () => lifecycleService.gcUnusedEntities('w')],
      ['merge candidates among 2,000 alike', 500, () => findMergeCandidates(alike, { maxPairs: 2000 })],
    ] as const;
    const figures = [];
    for (const [name, limit, work] of cases) {
      const start = performance.now();
      // Awaiting also suits the cases that return nothing, so both kinds share one loop.
      await work();
      figures.push({ name: `knowledge graph: ${name}`, value: performance.now() - start, unit: 'ms', limit });
    }
    return figures;
  } finally {
    // The current connection is withdrawn before it is closed, so that later code cannot pick up a
    // closed one.
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
