import { getSqlite, timestamp } from '#main/db/index.ts';
import { ARCHIVE_BELOW, beginDecay, lifecycleFloorMs, MS_PER_DAY } from './ageing.ts';

// Plain statements throughout: a sweep may touch every row of a workspace while the main loop waits.

const ROWS_PER_COMMIT = 2000;

/** Company facts change only by the owner's acts. */
const ORGANIC_CLAIMS = `knowledge_claims WHERE workspace_id = ? AND status = 'active' AND authority IS NULL`;

const rowsOf = <Row>(workspaceId: string, query: string): Row[] =>
  getSqlite().prepare<[string], Row>(query).all(workspaceId);

/** Runs the statement for each list of values. What was committed before a failure stays. */
function writeAll(statement: string, changes: readonly unknown[][]): number {
  const update = getSqlite().prepare(statement);
  const commit = getSqlite().transaction((batch: unknown[][]) => {
    for (const values of batch) update.run(values);
  });
  for (let start = 0; start < changes.length; start += ROWS_PER_COMMIT) {
    commit(changes.slice(start, start + ROWS_PER_COMMIT));
  }
  return changes.length;
}

export function decayClaims(workspaceId: string): number {
  const [floor, now] = [lifecycleFloorMs(workspaceId), Date.now()];
  const claims = rowsOf<{ rowid: number; confidence: number; reinforcedAt: string }>(
    workspaceId,
    `SELECT rowid, confidence, last_reinforced_at AS reinforcedAt FROM ${ORGANIC_CLAIMS}`,
  );
  const decay = beginDecay(workspaceId, 'claims', now);
  const updatedAt = timestamp(now);
  return writeAll(
    'UPDATE knowledge_claims SET confidence = ?, status = ?, updated_at = ? WHERE rowid = ?',
    claims.flatMap(({ rowid, confidence, reinforcedAt }) => {
      const since = Math.max(Date.parse(reinforcedAt), floor);
      const decayed = Number.isNaN(since) ? null : decay(confidence, since);
      if (decayed === null) return [];
      return [[decayed, decayed < ARCHIVE_BELOW ? 'archived' : 'active', updatedAt, rowid]];
    }),
  );
}

/** Every predicate is taken to have one value. All claims of a group that disagrees are disputed. */
export function disputeContradictions(workspaceId: string): number {
  // One statement, since half a group disputed would leave the other half standing as the truth.
  return getSqlite()
    .prepare(
      `UPDATE knowledge_claims SET status = 'disputed', updated_at = ? WHERE rowid IN (
         SELECT member.value FROM (
           SELECT json_group_array(rowid) AS members FROM ${ORGANIC_CLAIMS} AND subject_entity_id IS NOT NULL
           GROUP BY subject_entity_id, predicate
           HAVING min(json_array(object_entity_id, object_value)) <> max(json_array(object_entity_id, object_value))
         ), json_each(members) AS member)`,
    )
    .run(timestamp(), workspaceId).changes;
}

export function flagProjectionsOfRetiredClaims(workspaceId: string): number {
  // CROSS JOIN fixes the order: each cited id is looked up, instead of all retired claims for each page.
  return getSqlite()
    .prepare(
      `UPDATE knowledge_projections AS page SET stale = 1
       WHERE workspace_id = ? AND stale = 0 AND EXISTS (
         SELECT 1 FROM json_each(iif(json_valid(page.source_claim_ids), page.source_claim_ids, '[]')) AS cited
         CROSS JOIN knowledge_claims AS claim ON claim.id = cited.value
         WHERE +claim.workspace_id = page.workspace_id AND claim.status IN ('archived', 'superseded'))`,
    )
    .run(workspaceId).changes;
}

/** An entity has the lease to be used, seen again or vouched for. */
export function retireUnusedEntities(workspaceId: string, leaseDays: number): number {
  const [floor, now] = [lifecycleFloorMs(workspaceId), Date.now()];
  const entities = rowsOf<{ rowid: number; lastSeen: string }>(
    workspaceId,
    `SELECT rowid, coalesce(last_retrieved_at, created_at) AS lastSeen FROM knowledge_entities
     WHERE workspace_id = ? AND status = 'active'
       AND mention_count <= 1 AND affirmed_at IS NULL AND authority IS NULL`,
  );
  const updatedAt = timestamp(now);
  return writeAll(
    `UPDATE knowledge_entities SET status = 'stale', updated_at = ? WHERE rowid = ?`,
    entities
      .filter(({ lastSeen }) => Math.max(Date.parse(lastSeen), floor) <= now - leaseDays * MS_PER_DAY)
      .map(({ rowid }) => [updatedAt, rowid]),
  );
}

/** Long-term memories and preferences last. An item that was used even once only fades. */
export function decayMemoryItems(
  workspaceId: string,
  leaseDays: number,
): { decayed: number; archived: number } {
  const [floor, now] = [lifecycleFloorMs(workspaceId), Date.now()];
  const items = rowsOf<{ rowid: number; confidence: number; uses: number; createdAt: string }>(
    workspaceId,
    `SELECT rowid, confidence, usage_count AS uses, created_at AS createdAt FROM memory_items
     WHERE workspace_id = ? AND enabled = 1 AND type IN ('episodic', 'pattern')`,
  );
  const decay = beginDecay(workspaceId, 'memory', now);
  const faded: unknown[][] = [];
  const unused: unknown[][] = [];
  for (const item of items) {
    const since = Math.max(Date.parse(item.createdAt), floor);
    if (Number.isNaN(since)) continue;
    const confidence = decay(item.confidence, since) ?? item.confidence;
    const isSpent = confidence < ARCHIVE_BELOW || now - since >= leaseDays * MS_PER_DAY;
    if (item.uses === 0 && isSpent) unused.push([confidence, item.rowid]);
    else if (confidence !== item.confidence) faded.push([confidence, item.rowid]);
  }
  return {
    decayed: writeAll('UPDATE memory_items SET confidence = ? WHERE rowid = ?', faded),
    archived: writeAll('UPDATE memory_items SET confidence = ?, enabled = 0 WHERE rowid = ?', unused),
  };
}
