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

type Candidate = FeedCandidate | DecisionCandidate;

interface RankingRequest {
  workspaceId: string;
  /** Asks only about what is new or has changed since the model last judged it. */
  onlyChanged?: boolean;
}

/** What the model was told of each card when it last judged it, for as long as the day and the reader stay the same. */
interface Judged {
  of: string;
  cards: Map<string, string>;
}

/** By workspace. A card that has gone stays in it: it may come back, as that of a connection that keeps failing does. */
const judgedToday = new Map<string, Judged>();

/** So many of the first cards of Home stand beside the new ones, which may repeat or outweigh them. */
const MAX_COMPANIONS = 20;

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
  const all = [...candidates, ...waiting.map(decisionCandidate)];
  const keys = [...batch.map(({ id }) => id), ...waiting.map(({ key }) => key)];
  const judgedBefore = judgedFor(workspaceId, promptBlock);
  const isChanged = (candidate: Candidate, place: number) =>
    !onlyChanged || judgedBefore.get(keys[place] ?? '') !== withoutAge(candidate);
  const changed = new Set(all.filter(isChanged));
  let updated = 0;
  if (changed.size > 0 || !onlyChanged) {
    const companions = candidates.filter((candidate) => !changed.has(candidate)).slice(0, MAX_COMPANIONS);
    const isAsked = changed.union(new Set<Candidate>(companions));
    const asked = all.filter((candidate) => isAsked.has(candidate));
    const runIds = new Set([...read.flatMap(({ runId }) => runId ?? []), ...waitingRunIds(workspaceId)]);
    // Cards and questions repeat what a run has written.
    const isPrivate = isAnyRunPrivate([...runIds]);
    const askedAt = timestamp();
    const answer =
      asked.length > 0 ? await askRanker(workspaceId, promptBlock, asked, isPrivate) : 'no_answer';
    const judged = answer instanceof Map ? new Map(placesIn(all, asked, answer)) : undefined;
    const tiers = tiersFrom(judged ?? answer, batch, profile);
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
    if (judged) all.forEach((candidate, place) => judgedBefore.set(keys[place] ?? '', withoutAge(candidate)));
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

/** The deadlines of all cards come nearer with each day, and another reader needs other cards. */
function judgedFor(workspaceId: string, promptBlock: string): Map<string, string> {
  const of = `${localDate(new Date())} ${promptBlock}`;
  const before = judgedToday.get(workspaceId);
  if (before?.of === of) return before.cards;
  const cards = new Map<string, string>();
  judgedToday.set(workspaceId, { of, cards });
  return cards;
}

const withoutAge = (candidate: Candidate): string => JSON.stringify({ ...candidate, ageHours: 0 });

/** The tiers by the places of all candidates, of which the model was asked about some. */
const placesIn = (
  all: readonly Candidate[],
  asked: readonly Candidate[],
  answer: ReadonlyMap<number, FeedBand>,
): [number, FeedBand][] =>
  [...answer].flatMap(([ref, tier]) => {
    const candidate = asked[ref];
    return candidate ? [[all.indexOf(candidate), tier]] : [];
  });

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
