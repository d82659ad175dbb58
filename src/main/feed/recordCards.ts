import { and, eq } from 'drizzle-orm';
import { rfpRecords, type RfpReductionLease } from '#main/contracts/feed.ts';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { classifyFeedCategory } from '#shared/feed/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { getPackRecordType, recordCardColumns } from '#shared/packs/index.ts';

export interface RecordCardInput {
  workspaceId: string;
  recordType: string;
  title: string;
  /** The record's identity across runs. Without one, every write makes a new card. */
  dedupKey?: string | null | undefined;
  payload: Record<string, unknown>;
  runId: string | null;
  playbookId?: string | null | undefined;
  rfpReductionLease?: RfpReductionLease | undefined;
}

type WrittenCard = { id: string; isNew: boolean };

/** The record types that have a table of their own besides their card. */
const RECORD_DOMAIN_PROMOTERS: Record<string, (input: RecordCardInput, feedItemId: string) => void> = {
  rfp_opportunity({ workspaceId, title, dedupKey, payload, runId, playbookId = null }, feedItemId) {
    const record = { workspaceId, title, dedupKey: textOf(dedupKey) ?? null, payload, runId, playbookId };
    rfpRecords.promoteRfpFeedItem({ ...record, feedItemId });
  },
};

function promoteToDomain(input: RecordCardInput, feedItemId: string): void {
  RECORD_DOMAIN_PROMOTERS[input.recordType]?.(input, feedItemId);
}

/**
 * Writes a record's card, or refreshes its face and leaves what the owner did with it. Undefined for a type
 * that is not registered. Throws, with nothing written, when the lease is lost, or the record is refused or
 * can't be promoted.
 */
export function upsertRecordFeedItem(offered: RecordCardInput): WrittenCard | undefined {
  const { workspaceId, recordType, dedupKey, payload, runId, rfpReductionLease } = offered;
  return getDb().transaction(() => {
    if (rfpReductionLease)
      rfpRecords.assertCurrentRfpReductionLease({ ...rfpReductionLease, workspaceId, runId });
    const admitted =
      recordType === 'rfp_opportunity' && runId
        ? rfpRecords.admitRfpCard({ workspaceId, runId, dedupKey: dedupKey ?? '', payload })
        : undefined;
    const input = { ...offered, ...admitted };
    const card = upsertRecordFeedItemInner(input);
    if (card) promoteToDomain(input, card.id);
    return card;
  });
}

function upsertRecordFeedItemInner(input: RecordCardInput): WrittenCard | undefined {
  const { workspaceId, recordType, runId, playbookId = null } = input;
  const descriptor = getPackRecordType(recordType);
  if (!descriptor) return undefined;
  const dedupKey = textOf(input.dedupKey) ?? null;
  const now = timestamp();
  const columns = recordCardColumns(descriptor, input.title, input.payload);
  const refreshed = { ...columns, workspaceId, runId, playbookId, recordType, dedupKey, rankedAt: now };

  if (dedupKey) {
    const [known] = getDb()
      .update(feedItems)
      .set(refreshed)
      .where(
        and(
          eq(feedItems.workspaceId, workspaceId),
          eq(feedItems.recordType, recordType),
          eq(feedItems.dedupKey, dedupKey),
        ),
      )
      .returning({ id: feedItems.id })
      .all();
    if (known) return { id: known.id, isNew: false };
  }

  const id = generateId();
  getDb()
    .insert(feedItems)
    .values({
      ...refreshed,
      id,
      itemKey: `record:${recordType}:${dedupKey ?? id}`,
      category: classifyFeedCategory(columns.topic, columns.headline, columns.teaser),
      highlights: [],
      keyFacts: [],
      sources: [],
      actions: [],
      createdAt: now,
    })
    .run();
  return { id, isNew: true };
}
