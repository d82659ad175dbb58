/** The cards that one pass judges, and what the model is told of each. */
import { and, eq, gte, inArray, not, sql, type SQL } from 'drizzle-orm';
import { feedItems, getDb, playbooks, timestamp } from '#main/db/index.ts';
import { anchorToTier, type FeedBand } from '#shared/feed/index.ts';
import { hiddenFeedItemIds, isActiveIn, isOneOf } from '../list/hiddenFeedItems.ts';
import type { FeedCandidate } from './askRanker.ts';

const HOUR_MS = 3_600_000;
export const MAX_HEADLINE_CHARS = 80;
const MAX_TEASER_CHARS = 120;

export type FeedCard = ReturnType<typeof readBatch>[number];

const NEW_FOR_DAYS = 7;

const columns = {
  id: feedItems.id,
  runId: feedItems.runId,
  playbookId: feedItems.playbookId,
  recordType: feedItems.recordType,
  topic: feedItems.topic,
  headline: feedItems.headline,
  teaser: feedItems.teaser,
  importance: feedItems.importance,
  rankScore: feedItems.rankScore,
  severity: feedItems.severity,
  kind: feedItems.kind,
  feedback: feedItems.feedback,
  openedAt: feedItems.openedAt,
  actedAt: feedItems.actedAt,
  createdAt: feedItems.createdAt,
};

/**
 * What nobody has judged yet, and then the first cards of Home: else a new one would never pass those that have their
 * place. Without what Home does not show, or shows as something that waits. Their payloads stay unread.
 */
export function readBatch(workspaceId: string, size: number) {
  const hidden = [...hiddenFeedItemIds(workspaceId, 'home')];
  const read = (limit: number, without: readonly string[], condition: SQL | undefined, ...order: SQL[]) =>
    getDb()
      .select(columns)
      .from(feedItems)
      .where(and(condition, not(isOneOf(feedItems.id, without))))
      .orderBy(...order)
      .limit(limit)
      .all();
  const since = timestamp(Date.now() - NEW_FOR_DAYS * 24 * HOUR_MS);
  // A card is stored with the place that its writer gave it, and with the time at which it got that.
  const isUnjudged = sql`coalesce(${feedItems.rankedAt} <= ${feedItems.createdAt}, 1)`;
  // The plus keeps SQLite on the index of the few newest.
  const isNew = and(
    eq(feedItems.workspaceId, workspaceId),
    gte(feedItems.createdAt, since),
    sql`+${feedItems.state} = 'active' AND ${isUnjudged}`,
  );
  // Spelled like its index.
  const byPlace = sql`(CASE WHEN rank_score IS NULL THEN importance ELSE rank_score END) DESC`;
  const unjudged = read(size, hidden, isNew, byPlace, sql`created_at DESC`);
  const known = [...hidden, ...unjudged.map(({ id }) => id)];
  const first = read(size - unjudged.length, known, isActiveIn(workspaceId), byPlace, sql`created_at DESC`);
  return [...unjudged, ...first];
}

/** Until a pass has judged it, a card stands by the importance that it was written with. */
export const tierOf = ({ rankScore, importance }: Pick<FeedCard, 'rankScore' | 'importance'>): FeedBand =>
  anchorToTier(rankScore ?? importance);

export function feedCandidates(cards: readonly FeedCard[]): FeedCandidate[] {
  const playbookIds = new Set(cards.flatMap(({ playbookId }) => playbookId ?? []));
  const names = new Map(
    getDb()
      .select({ id: playbooks.id, name: playbooks.name })
      .from(playbooks)
      .where(inArray(playbooks.id, [...playbookIds]))
      .all()
      .map(({ id, name }) => [id, name]),
  );
  return cards.map((card) => candidateOf(card, names.get(card.playbookId ?? '') ?? null));
}

const cut = (text: string, length: number) => text.slice(0, length).toWellFormed();

function candidateOf(card: FeedCard, from: string | null): FeedCandidate {
  const isGap = card.recordType === 'knowledge_gap';
  return {
    lane: card.recordType && !isGap ? 'result' : 'update',
    from,
    topic: card.topic,
    headline: cut(card.headline, MAX_HEADLINE_CHARS),
    teaser: cut(card.teaser, MAX_TEASER_CHARS),
    priorImportance: card.importance,
    severity: card.severity,
    kind: isGap ? 'knowledge_gap' : card.kind,
    engaged: card.openedAt !== null || card.feedback === 'more',
    acted: card.actedAt !== null,
    prevTier: tierOf(card),
    ageHours: Math.round((Date.now() - Date.parse(card.createdAt)) / HOUR_MS),
  };
}
