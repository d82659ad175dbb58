/*
 * Copies the active rows of the former `pack_records` table into feed cards, removes the cards
 * that summed records up, and drops the table. The table itself is the marker: once it is gone,
 * `retirePackRecordsStore` returns 0 at once. Everything from reading the rows to the drop runs
 * inside one transaction callback.
 */
import { and, isNotNull, isNull } from 'drizzle-orm';
import { isRecord } from '#shared/isRecord.ts';
import { recordCardColumns } from '#shared/packs/records/recordCards.ts';
import { getPackRecordType } from '#shared/packs/records/recordTypes.ts';
import type { DatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { hasObject } from '../opening/catalogue.ts';
import { feedItems } from '../tables/feed.ts';
import { timestamp } from '../timestamp.ts';

/**
 * The nullable columns each get a fallback below, so an incomplete record still becomes a card.
 */
interface PackRecordRow {
  id: string;
  workspace_id: string;
  record_type: string;
  title: string | null;
  dedup_key: string | null;
  payload: string | null;
  source_run_id: string | null;
  created_at: string | null;
}

/**
 * A payload that cannot be parsed, or is valid JSON but no object, such as `5`, becomes an empty
 * object. One bad record thus does not stop the others.
 */
function readPayload(json: string | null): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(json ?? '');
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Records once had a table of their own. Turns them into cards, all or none, and returns how many. */
export function retirePackRecordsStore({ db, sqlite }: DatabaseConnection): number {
  if (!hasObject(sqlite, 'table', 'pack_records')) return 0;
  return db.transaction(() => {
    const now = timestamp();
    const rows = sqlite
      .prepare<[], PackRecordRow>(`SELECT * FROM pack_records WHERE status = 'active'`)
      .all();
    let carried = 0;
    for (const row of rows) {
      const descriptor = getPackRecordType(row.record_type);
      // Without a descriptor there is nothing to build a card from, so the record is skipped and
      // goes with the table.
      if (!descriptor) continue;
      // An empty key counts as none, and the item key then falls back to the row id: record `b`
      // without a key becomes `record:rfp_opportunity:b`.
      const dedupKey = row.dedup_key || null;
      // An insert that meets a conflict reports 0 changes, so only new cards are counted.
      carried += db
        .insert(feedItems)
        .values({
          ...recordCardColumns(descriptor, row.title ?? '', readPayload(row.payload)),
          id: row.id,
          workspaceId: row.workspace_id,
          runId: row.source_run_id,
          itemKey: `record:${row.record_type}:${dedupKey ?? row.id}`,
          recordType: row.record_type,
          dedupKey,
          rankedAt: now,
          highlights: [],
          keyFacts: [],
          sources: [],
          actions: [],
          createdAt: row.created_at ?? now,
        })
        // The record has its card already.
        .onConflictDoNothing()
        .run().changes;
    }
    // The cards that rolled records up pointed into the table.
    db.delete(feedItems)
      .where(and(isNotNull(feedItems.recordScope), isNull(feedItems.recordType)))
      .run();
    // Must follow the copying, as nothing can be read from the table afterwards.
    sqlite.exec('DROP TABLE pack_records');
    return carried;
  });
}
