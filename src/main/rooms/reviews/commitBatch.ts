/*
 * Commits batches of an agent's classifications to a stored review session. A batch is checked,
 * normalized and reduced to a fingerprint; then it is either recognized as a repeat and left
 * alone, or merged over the items the session already holds. The merged session gets a receipt for
 * the batch, a new checkpoint and fresh coverage, and is projected before it is written. The next
 * batch starts from that stored state, so receipts and items build up from one commit to the next.
 */
import { track } from '#main/analytics/index.ts';
import { timestamp } from '#main/db/index.ts';
import { getProgramFlag, sha256 } from '#main/lib/index.ts';
import {
  isFinalized,
  MAX_BATCH_ITEMS,
  MAX_BATCH_KEY,
  MAX_SESSION_ITEMS,
  type ProgramWorkClassification,
  type ProgramWorkClassificationInput,
  type ProgramWorkSession,
  type SourceScan,
} from '#shared/rooms/index.ts';
import { projectSession } from './deliverables.ts';
import { normalizeClassifications, type ItemEvidence } from './normalizeClassifications.ts';
import {
  computeReadCoverage,
  mergeSourceScan,
  rejectUnreadNeedsUserClassifications,
} from './rules/coverage.ts';
import { compareText } from './rules/texts.ts';
import { writeSession } from './sessionRows.ts';
import { ALREADY_FINALIZED, readRow } from './sessionStore.ts';

/** Taken from the run's trace, never from the agent's arguments. */
export interface ReviewEvidence extends ItemEvidence {
  /** Absent when the source has no read tools or the run never searched it. */
  readItemIds?: readonly string[] | undefined;
  sourceScan?: SourceScan | undefined;
}

/** Where the agent stands in its source. */
export interface SourcePosition {
  /**
   * A commit stores a missing cursor as null.
   */
  nextCursor?: string | null | undefined;
  sourceExhausted?: boolean | undefined;
  sourceTotalEstimate?: number | null | undefined;
}

export interface ReviewBatch extends ReviewEvidence, SourcePosition {
  batchKey: string;
  classifications: readonly ProgramWorkClassificationInput[];
}

/** What the agent decided. Not the card's revision: the owner's edit must not turn a replay into a conflict. */
export const classificationIdentity = (item: ProgramWorkClassification): string =>
  [
    item.sourceItemId,
    item.sourceMessageId,
    item.sourceTitle,
    item.sourceActor,
    item.sourceOccurredAt,
    item.confidence,
    JSON.stringify(item.rankingSignals),
    item.disposition,
    item.reasonKey,
    item.workItemId,
  ].join('\0');

/**
 * Sorted, so the same decisions in another order give the same text.
 */
export const identitiesOf = (items: readonly ProgramWorkClassification[]): string =>
  items.map(classificationIdentity).toSorted(compareText).join('\n');

/**
 * Stays at 0 if the clock was set back after the review started.
 */
export const elapsedMs = ({ startedAt }: ProgramWorkSession): number =>
  Math.max(Date.now() - Date.parse(startedAt), 0);

/** Every refusal comes before the write, and the same batch sent again changes nothing. */
export function commitProgramWorkBatch(
  workspaceId: string,
  id: string,
  batch: ReviewBatch,
): ProgramWorkSession {
  const { readItemIds, nextCursor = null, sourceExhausted = false, sourceTotalEstimate } = batch;
  const session = readRow(workspaceId, id);
  if (isFinalized(session.status)) throw new Error(ALREADY_FINALIZED);
  if (batch.classifications.length > MAX_BATCH_ITEMS)
    throw new Error('Commit at most 100 source items in one batch');
  // Spaces around a key don't count, so " page-1 " and "page-1" name the same receipt.
  const key = batch.batchKey.trim();
  if (!key || key.length > MAX_BATCH_KEY) throw new Error('Batch key is required');
  const items = normalizeClassifications(workspaceId, session, batch.classifications, batch);
  // Without `readItemIds` there is nothing to compare with, so the rule is skipped even when the
  // flag is on.
  if (readItemIds && getProgramFlag(workspaceId, 'programs.scanContract'))
    rejectUnreadNeedsUserClassifications(items, readItemIds);

  // The position in the source is part of the fingerprint: the same items under the same key but
  // with another cursor are a conflict, not a repeat.
  const fingerprint = sha256(
    [identitiesOf(items), nextCursor, sourceExhausted ? 'exhausted' : 'more', sourceTotalEstimate].join('\0'),
  );
  const known = session.batches.find((receipt) => receipt.key === key);
  // A repeat returns before any write, so even the time of last activity stays as it was.
  if (known?.fingerprint === fingerprint && known.itemCount === items.length) return session;
  if (known) throw new Error('This batch key was already committed with different results');

  // A new decision on a known item replaces the old one but keeps its place: a, b followed by a
  // new a gives new a, b. The limit below counts this merged list, so deciding again on known
  // items uses up no room.
  const classifications = [
    ...new Map([...session.classifications, ...items].map((item) => [item.sourceItemId, item])).values(),
  ];
  if (classifications.length > MAX_SESSION_ITEMS)
    throw new Error('This review exceeds the 1000-item storage limit');
  const now = timestamp();
  // The cursor and the exhausted mark come from this batch alone, even when it left them out; only
  // the total estimate falls back to the earlier one.
  const merged: ProgramWorkSession = {
    ...session,
    status: 'processing',
    classifications,
    readCoverage: computeReadCoverage(session, classifications, readItemIds),
    sourceScan: mergeSourceScan(session.sourceScan, batch.sourceScan),
    batches: [
      ...session.batches,
      { key, itemCount: items.length, fingerprint, committedAt: now, nextCursor },
    ],
    checkpoint: {
      nextCursor,
      sourceExhausted,
      limitReached: false,
      sourceTotalEstimate: sourceTotalEstimate ?? session.checkpoint.sourceTotalEstimate,
    },
    lastActivityAt: now,
    completedAt: null,
  };
  const written = writeSession(workspaceId, id, projectSession(workspaceId, merged, true));

  // Reported by the batch that lifts the reviewed count from 0, say to 12, and not by one that
  // takes it from 12 to 20.
  if (session.coverage.reviewed === 0 && written.coverage.reviewed > 0) {
    track('program_work', 'program_work.first_useful_card', {
      program_id: written.programId,
      elapsed_ms: elapsedMs(written),
      reviewed: written.coverage.reviewed,
      deliverables: written.deliverables.length,
    });
  }
  return written;
}
