/** The questions on Home, and the owner's answers to them. */
import { and, eq } from 'drizzle-orm';
import { feedItems, getDb, knowledgeGaps, timestamp } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { listOrganizationFacts, saveOrganizationFact } from '../company/organizationFacts.ts';
import { MS_PER_DAY } from '../upkeep/ageing.ts';
import { listGaps, updateGap, type KnowledgeGap } from './gapRecords.ts';
import { keptAnswers, signalsOfGap } from './signals.ts';

const MAX_OPEN_GAP_CARDS = 3;
const MAX_IMPORTANCE = 90;

type Card = typeof feedItems.$inferSelect;

/**
 * Starts at 35 and adds for blocked runs, a proposed value, repeated evidence and a recent
 * sighting. One blocked run, two signals and a sighting today give 35 + 15 + 10 + 5 = 65. All of
 * them together would give 110, which is cut to 90. The result can fall with time alone, as the
 * last part ends after two days.
 */
const gapPriorImportance = (gap: KnowledgeGap): number =>
  Math.min(
    MAX_IMPORTANCE,
    35 +
      15 * Math.min(gap.blockedRuns, 3) +
      (gap.proposedValue?.trim() ? 15 : 0) +
      (gap.evidenceCount >= 2 ? 10 : 0) +
      (Date.now() - Date.parse(gap.lastSeenAt) < 2 * MS_PER_DAY ? 5 : 0),
  );

/**
 * With `onlyFrom` the change applies only while the card is in that state. Without it that
 * condition is undefined, which `and` leaves out, so the card changes whatever its state.
 */
function changeCard(id: string | null, changes: Partial<Card>, onlyFrom?: Card['state']): void {
  if (!id) return;
  getDb()
    .update(feedItems)
    .set(changes)
    .where(and(eq(feedItems.id, id), onlyFrom && eq(feedItems.state, onlyFrom)))
    .run();
}

/**
 * A card is current while it is active and was ranked no earlier than the gap last changed. New
 * evidence moves updatedAt forward, which makes `show` write the card again.
 */
function hasCurrentCard({ feedItemId, updatedAt }: KnowledgeGap): boolean {
  const { id, state, rankedAt } = feedItems;
  const card = feedItemId
    ? getDb().select({ state, rankedAt }).from(feedItems).where(eq(id, feedItemId)).get()
    : null;
  return card?.state === 'active' && card.rankedAt !== null && updatedAt <= card.rankedAt;
}

function show(gap: KnowledgeGap): void {
  if (hasCurrentCard(gap)) return;
  const { id, workspaceId, factKey, label, question, answerShape, proposedValue, why, evidenceRunIds } = gap;
  // The gap's id is the dedup key, which ties repeated writes to the same gap.
  const card = upsertRecordFeedItem({
    workspaceId,
    recordType: 'knowledge_gap',
    title: question,
    dedupKey: id,
    runId: null,
    payload: {
      gapId: id,
      factKey,
      label,
      question,
      answerShape,
      options: gap.options ?? [],
      proposedValue,
      why,
      summary: why,
      priorImportance: gapPriorImportance(gap),
      evidenceRunIds,
    },
  });
  if (!card) return;
  // Brings back a card that had lost its place to more important questions. One in another state,
  // such as dismissed, is left as it is.
  changeCard(card.id, { state: 'active' }, 'archived');
  // updatedAt stays untouched, or the card just written would look out of date at the next call.
  if (card.id !== gap.feedItemId) updateGap(id, { feedItemId: card.id });
}

/** Only the most important questions have a card. One whose fact the owner has since given elsewhere has none. */
export function publishOpenGaps(workspaceId: string): void {
  const confirmed = new Set(listOrganizationFacts(workspaceId).map(({ factKey }) => factKey));
  const gaps = listGaps(workspaceId, 'open');
  const kept = keptAnswers(workspaceId);
  // A gap is still lacking if it has no signals on record or at least one whose answer was not
  // kept. When all were kept it loses its card but stays open, unless the fact itself is
  // confirmed.
  const isLacking = ({ id, factKey }: KnowledgeGap) => {
    const signals = signalsOfGap(workspaceId, id);
    return (
      !confirmed.has(factKey) && (signals.length === 0 || signals.some((signal) => !kept.has(signal.id)))
    );
  };
  // Equal importance is settled by the later sighting.
  const ranked = gaps
    .filter(isLacking)
    .toSorted(
      (a, b) => gapPriorImportance(b) - gapPriorImportance(a) || b.lastSeenAt.localeCompare(a.lastSeenAt),
    );
  // Holds the very objects of `gaps`, which filtering and sorting do not copy, so the lookup by
  // identity below works.
  const shown = new Set(ranked.slice(0, MAX_OPEN_GAP_CARDS));
  getDb().transaction(() => {
    // Goes through all open gaps and not just the ranked ones, so that a card is also withdrawn
    // when its question has dropped out.
    for (const gap of gaps) {
      if (shown.has(gap)) show(gap);
      else changeCard(gap.feedItemId, { state: 'archived' }, 'active');
      if (confirmed.has(gap.factKey)) updateGap(gap.id, { status: 'answered', updatedAt: timestamp() });
    }
  });
}

function loadOpenGap(workspaceId: string, gapId: string): KnowledgeGap {
  const gap = getDb().select().from(knowledgeGaps).where(eq(knowledgeGaps.id, gapId)).get();
  // Covers an unknown id as well, since undefined differs from the workspace. A gap of another
  // workspace gets the same error, which does not reveal that it exists.
  if (gap?.workspaceId !== workspaceId) throw new ServiceError('NOT_FOUND', 'knowledge-gaps: unknown gap');
  if (gap.status !== 'open') {
    throw new ServiceError('CONFLICT', `knowledge-gaps: this question was already ${gap.status}`);
  }
  return gap;
}

/** The answer becomes a confirmed fact about the company. */
export function answerGap(workspaceId: string, gapId: string, answer: string): { claimId: string } {
  const gap = loadOpenGap(workspaceId, gapId);
  if (!answer.trim()) throw new ServiceError('BAD_REQUEST', 'knowledge-gaps: an answer is required');
  // The fact, the status and the card change together, so a failure cannot leave a saved fact with
  // its question still open.
  return getDb().transaction(() => {
    const { claimId } = saveOrganizationFact(workspaceId, gap.factKey, answer);
    const now = timestamp();
    updateGap(gapId, { status: 'answered', claimId, updatedAt: now });
    changeCard(gap.feedItemId, { state: 'archived', actedAt: now });
    // Runs after the status has changed: the gap is no longer listed as open, and the next
    // question can take the free place.
    publishOpenGaps(workspaceId);
    return { claimId };
  });
}

/** The fact is never asked for again. */
export function dismissGap(workspaceId: string, gapId: string): void {
  // The row is kept with its status, because distillGaps reads the keys of dismissed gaps to turn
  // new candidates away.
  const gap = loadOpenGap(workspaceId, gapId);
  const now = timestamp();
  getDb().transaction(() => {
    updateGap(gapId, { status: 'dismissed', updatedAt: now });
    changeCard(gap.feedItemId, { state: 'dismissed', dismissedAt: now });
    publishOpenGaps(workspaceId);
  });
}
