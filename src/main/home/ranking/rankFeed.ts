import { createHash } from 'node:crypto';
import { and, eq, inArray, sql } from 'drizzle-orm';
import { feedItems, getDb, rowCount, timestamp, workflowRuns } from '#main/db/index.ts';
import { feedRankConfig } from '#main/feed/index.ts';
import { getHomeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isAnyRunPrivate } from '#main/models/index.ts';
import { tierToAnchor, type FeedBand } from '#shared/feed/index.ts';
import { localDate } from '#shared/localDate.ts';
import { WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import {
  markDecisionPassCompleted,
  pendingDecisionSnapshot,
  writeDecisionVerdicts,
  type CuratorCandidate,
} from '../cards/curator.ts';
import { isActiveIn } from '../list/hiddenFeedItems.ts';
import { askRanker, MAX_CANDIDATES, type DecisionCandidate, type FeedCandidate } from './askRanker.ts';
import { feedCandidates, MAX_HEADLINE_CHARS, readBatch, type FeedCard } from './rankedCards.ts';
import { buildReaderContext } from './readerProfile.ts';
import { isPast, tiersFrom } from './tiers.ts';

const log = createLogger('feed-rank');

interface RankingRequest {
  workspaceId: string;
  /** Saves the model call when nothing has changed since the last one. */
  onlyChanged?: boolean;
}

/**
 * By workspace, digests of what the model was last told, with the tiers that came of it. More than one, since a card
 * that comes and goes (a connection that keeps failing) would otherwise be paid for each time.
 */
const judgedLately = new Map<string, string[]>();
const JUDGED_KEPT = 20;

/** Puts the cards of Home in order for their reader. Returns how many were judged. */
export async function rankFeed({ workspaceId, onlyChanged = false }: RankingRequest): Promise<number> {
  const { batchSize, mode } = feedRankConfig();
  const { profile, hasProfileText, promptBlock } = buildReaderContext(workspaceId);
  const read = readBatch(workspaceId, batchSize);
  const snapshot = getHomeFlag(workspaceId, 'home.curator') && pendingDecisionSnapshot(workspaceId);
  const waiting = snapshot ? mostImportant(snapshot.candidates, MAX_CANDIDATES - read.length) : [];
  if (read.length === 0 && waiting.length === 0) return 0;
  // What the owner can decide stands in the feed too: it is judged once, for both.
  const decisionOf = new Map(waiting.map(({ relatedFeedItemId }, place) => [relatedFeedItemId, place]));
  const news = read.filter(({ id }) => !decisionOf.has(id));
  const twins = read.filter(({ id }) => decisionOf.has(id));
  const batch = news.filter((card) => !isPast(card));
  const past = news.filter(isPast);
  if (read.length === batchSize) {
    const active = rowCount(feedItems, isActiveIn(workspaceId));
    const counts = { batch: batchSize, tail: active - batchSize };
    log.info({ workspaceId, ...counts }, 'rankFeed: active set exceeds batch — tail keeps prior tier');
  }

  const candidates = feedCandidates(batch);
  const decisions = waiting.map(decisionCandidate);
  const digest = () => digestOf(promptBlock, batch, candidates, decisions);
  let updated = 0;
  if (!onlyChanged || !judgedLately.get(workspaceId)?.includes(digest())) {
    const runIds = new Set([...read.flatMap(({ runId }) => runId ?? []), ...waitingRunIds(workspaceId)]);
    // Cards and questions repeat what a run has written.
    const isPrivate = isAnyRunPrivate([...runIds]);
    const askedAt = timestamp();
    const asked = [...candidates, ...decisions];
    const answer =
      asked.length > 0 ? await askRanker(workspaceId, promptBlock, asked, isPrivate) : 'no_answer';
    const judged = answer instanceof Map ? answer : undefined;
    const tiers = tiersFrom(answer, batch, profile);
    const cards = batch.map(({ id, importance }, place) => {
      return { id, importance, before: candidates[place]?.prevTier, model: judged?.get(place) };
    });
    log.debug({ workspaceId, mode, hasProfileText, cards }, 'rankFeed decisions');

    const verdictAt = (place: number) => judged?.get(batch.length + place);
    if (mode === 'tiered') {
      const verdicts = waiting.map(({ key }, place) => [key, verdictAt(place)] as const);
      writeDecisionVerdicts(workspaceId, new Map(verdicts.filter(hasTier)), askedAt);
      candidates.forEach((candidate, place) => (candidate.prevTier = tiers[place] ?? candidate.prevTier));
    }
    const tiersOfPast = past.map((): FeedBand => 'low');
    const tiersOfTwins = judged
      ? twins.map(({ id }) => verdictAt(decisionOf.get(id) ?? -1))
      : tiersFrom(answer, twins, profile);
    updated = store(
      [...batch, ...past, ...twins],
      mode === 'tiered' ? [...tiers, ...tiersOfPast, ...tiersOfTwins] : undefined,
    );
    if (judged) {
      const others = judgedLately.get(workspaceId)?.slice(1 - JUDGED_KEPT) ?? [];
      judgedLately.set(workspaceId, [...others, digest()]);
    }
  }
  if (snapshot && waiting.length > 0) markDecisionPassCompleted(workspaceId, snapshot.signature);
  return updated;
}

const waitingRunIds = (workspaceId: string): string[] =>
  getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(
        // Of a year's runs only a few wait: the plus keeps SQLite from going through all of the workspace.
        eq(sql`+${workflowRuns.workspaceId}`, workspaceId),
        inArray(workflowRuns.status, [...WAITING_RUN_STATUSES]),
      ),
    )
    .all()
    .map(({ id }) => id);

const hasTier = (verdict: readonly [string, FeedBand | undefined]): verdict is [string, FeedBand] =>
  verdict[1] !== undefined;

const mostImportant = (cards: readonly CuratorCandidate[], count: number): CuratorCandidate[] =>
  cards.toSorted((one, other) => other.priorImportance - one.priorImportance).slice(0, count);

const decisionCandidate = (card: CuratorCandidate): DecisionCandidate => ({
  lane: 'decision',
  kind: card.kind,
  headline: card.title.slice(0, MAX_HEADLINE_CHARS).toWellFormed(),
  teaser: card.detail,
  status: card.statusChip,
  priorImportance: card.priorImportance,
  ageHours: card.ageHours,
});

/** Tells whether a model would learn anything new. Of the time only the day counts: it brings deadlines nearer. */
function digestOf(
  promptBlock: string,
  batch: readonly FeedCard[],
  candidates: readonly FeedCandidate[],
  decisions: readonly DecisionCandidate[],
): string {
  const ageless = <Candidate extends object>(candidate: Candidate) => ({ ...candidate, ageHours: 0 });
  const cards = candidates.map((candidate, place) => [batch[place]?.id ?? '', ageless(candidate)] as const);
  const today = localDate(new Date());
  const byId = cards.toSorted(([a], [b]) => (a < b ? -1 : 1));
  const told = JSON.stringify([today, promptBlock, byId, decisions.map(ageless)]);
  return createHash('sha256').update(told).digest('base64url');
}

/**
 * Without tiers the scores stay. A card that was written anew while the model thought waits for the next pass.
 * Cards outside the batch are left alone: their rows hold megabytes, and others tell by `rankedAt` that one changed.
 */
function store(batch: readonly FeedCard[], tiers: readonly (FeedBand | undefined)[] = []): number {
  const judged = batch.map(({ id, headline, teaser, importance }, place) => {
    const tier = tiers[place];
    return { id, headline, teaser, importance, score: tier ? tierToAnchor(tier) : null };
  });
  const { changes } = getDb().run(sql`
    UPDATE feed_items
    SET rank_score = coalesce(judged.value ->> 'score', rank_score), ranked_at = ${timestamp()}
    FROM json_each(${JSON.stringify(judged)}) AS judged
    WHERE feed_items.id = judged.value ->> 'id'
      AND headline = judged.value ->> 'headline'
      AND teaser = judged.value ->> 'teaser'
      AND importance = judged.value ->> 'importance'`);
  return changes;
}
