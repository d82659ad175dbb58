/** How the ranking judges what waits for the owner: what it is shown of the stack, and what it said. */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, homeCardVerdicts, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  DECISION_KINDS,
  type DecisionCard,
  type DecisionCardKind,
  type FeedBand,
} from '#shared/feed/index.ts';
import {
  decisionHomeScore,
  decisionIsCritical,
  homeDecisionCardKey,
  isAgentWaiting,
} from '#shared/home/index.ts';
import { scheduleRankFeed } from '../ranking/rankInBackground.ts';

const log = createLogger('home');

/** Room for the subjects of a sender's mails with their summaries. */
export const DECISION_DETAIL_CHARS = 600;
const HOUR_MS = 3_600_000;
const KEYS_AT_ONCE = 500;

export interface CuratorCandidate {
  key: string;
  kind: DecisionCardKind;
  title: string;
  statusChip: string | null;
  detail: string;
  programId: string | null;
  /** The feed's card about the same thing. */
  relatedFeedItemId: string | null;
  priorImportance: number;
  ageHours: number;
}

export interface CuratorSnapshot {
  /** Tells one set of cards from another. */
  signature: string;
  candidates: CuratorCandidate[];
}

const snapshots = new Map<string, CuratorSnapshot>();
const judged = new Map<string, string>();

/** What is due stands first whatever the ranking says, and what may be a fraud stands last. */
const rankableDecisions = (cards: readonly DecisionCard[]): DecisionCard[] =>
  cards.filter(
    (card) =>
      !card.isDoubtful &&
      DECISION_KINDS[card.kind].isRanked &&
      !isAgentWaiting(card) &&
      !decisionIsCritical(card.rank),
  );

const candidateOf = (card: DecisionCard): CuratorCandidate => ({
  key: homeDecisionCardKey(card),
  kind: card.kind,
  title: card.title,
  statusChip: card.statusChip,
  // How many mails a sender has written changes with each newsletter, and weighs nothing.
  detail: [!card.mailSender && card.meta, card.what]
    .filter(Boolean)
    .join(' · ')
    .slice(0, DECISION_DETAIL_CHARS)
    .toWellFormed(),
  programId: card.programId ?? null,
  relatedFeedItemId: card.relatedFeedItemId ?? null,
  priorImportance: Math.round(decisionHomeScore(card.rank)),
  ageHours: Math.round(card.ageMs / HOUR_MS),
});

/** Only for Home's whole stack: any part of it would look like another set of cards, and cost a ranking. */
export function noteDecisionCandidates(workspaceId: string, cards: readonly DecisionCard[]): void {
  const candidates = rankableDecisions(cards).map(candidateOf);
  const signature = candidates
    // A sender who is known may write that something has happened.
    .map(({ key, kind, detail }) => (kind === 'mail_sender' ? `${key} ${detail}` : key))
    .toSorted()
    .join('|');
  snapshots.set(workspaceId, { signature, candidates });
  if (candidates.length > 0 && judged.get(workspaceId) !== signature) scheduleRankFeed(workspaceId);
}

export const pendingDecisionSnapshot = (workspaceId: string): CuratorSnapshot | undefined =>
  snapshots.get(workspaceId);

export function markDecisionPassCompleted(workspaceId: string, signature: string): void {
  judged.set(workspaceId, signature);
}

interface Verdict {
  tier: FeedBand;
  rankedAt: string;
}

function readDecisionVerdicts(workspaceId: string, keys: readonly string[]): Map<string, Verdict> {
  const { cardKey, tier, rankedAt } = homeCardVerdicts;
  const verdicts = new Map<string, Verdict>();
  for (let from = 0; from < keys.length; from += KEYS_AT_ONCE) {
    const rows = getDb()
      .select({ cardKey, tier, rankedAt })
      .from(homeCardVerdicts)
      .where(
        and(
          eq(homeCardVerdicts.workspaceId, workspaceId),
          inArray(cardKey, keys.slice(from, from + KEYS_AT_ONCE)),
        ),
      )
      .all();
    for (const row of rows) verdicts.set(row.cardKey, row);
  }
  return verdicts;
}

/** `rankedAt`: when the ranking was told of the cards. */
export function writeDecisionVerdicts(
  workspaceId: string,
  verdicts: ReadonlyMap<string, FeedBand>,
  rankedAt = timestamp(),
): void {
  if (verdicts.size === 0) return;
  const { cardKey, tier: stored } = homeCardVerdicts;
  getDb().transaction((db) => {
    for (const [key, tier] of verdicts) {
      db.insert(homeCardVerdicts)
        .values({ workspaceId, cardKey: key, tier: tier === 'low' ? 'context' : tier, rankedAt })
        .onConflictDoUpdate({
          target: [homeCardVerdicts.workspaceId, cardKey],
          set: { tier: sql`excluded.${sql.identifier(stored.name)}`, rankedAt },
        })
        .run();
    }
  });
  log.info({ workspaceId, count: verdicts.size }, 'home curator: decision verdicts written');
}

/** Marks the cards with what the ranking last said of them. */
export function applyDecisionVerdicts(workspaceId: string, cards: DecisionCard[]): DecisionCard[] {
  const keys = new Map(rankableDecisions(cards).map((card) => [card, homeDecisionCardKey(card)]));
  const verdicts = readDecisionVerdicts(workspaceId, [...keys.values()]);
  return cards.map((card) => {
    const verdict = verdicts.get(keys.get(card) ?? '');
    if (!verdict) return card;
    // When something has happened to somebody who is known, no new ranking is needed to see it.
    const isNews = card.urgentSince !== undefined && card.urgentSince > verdict.rankedAt;
    return { ...card, curatorTier: isNews ? 'needs_you' : verdict.tier };
  });
}
