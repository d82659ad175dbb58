import { RANK_TIER_ANCHOR, type DecisionCard } from '../feed/index.ts';
import type { HomeCandidate } from './selection.ts';
import type { HomeEntry, HomeProgram } from './surface.ts';

type RankBucket = 'overdue' | 'dueSoon' | 'blocking' | 'normal';

/** The ranges into which `rankFor` puts what waits. */
export function decisionRankBucket(rank: number): RankBucket {
  if (rank < 1000) return 'overdue';
  if (rank < 1800) return 'dueSoon';
  return rank < 2800 ? 'blocking' : 'normal';
}

/**
 * Where each range begins on the scale of Home. A run that waits for the owner stands above the best of the ranked
 * news (90), and a task without a deadline above what is merely worth knowing (65).
 */
export const DECISION_HOME_SCORE: Record<RankBucket, number> = {
  overdue: 97,
  dueSoon: 94,
  blocking: 91,
  normal: 70,
};

/** Within its range the more pressing card stands higher, by less than the way to the next range. */
const NUDGE = 3;
const LOWEST_RANK = -200;
const HIGHEST_RANK = 5000;

export function decisionHomeScore(rank: number): number {
  const place =
    (Math.min(Math.max(rank, LOWEST_RANK), HIGHEST_RANK) - LOWEST_RANK) / (HIGHEST_RANK - LOWEST_RANK);
  return DECISION_HOME_SCORE[decisionRankBucket(rank)] + NUDGE * (1 - place);
}

export function decisionIsCritical(rank: number): boolean {
  const bucket = decisionRankBucket(rank);
  return bucket === 'overdue' || bucket === 'dueSoon';
}

/** An agent cannot go on until the owner answers, or has held something back for their approval. */
export const isAgentWaiting = ({ kind, lifecycle }: Pick<DecisionCard, 'kind' | 'lifecycle'>): boolean =>
  kind === 'approval' || kind === 'question' || (kind === 'escalation' && lifecycle === 'awaiting_review');

/** Work goes on only once the owner has done something. */
export const holdsWorkUp = (card: Pick<DecisionCard, 'kind' | 'lifecycle'>): boolean =>
  isAgentWaiting(card) || card.kind === 'work_held';

/** An agent that waits with several cards counts once. */
export const countWaitingAgents = (cards: readonly DecisionCard[]): number =>
  new Set(
    cards.filter(isAgentWaiting).map(({ id, teammate, agentName }) => teammate?.name ?? agentName ?? id),
  ).size;

/** Below all work and news that Home shows. */
const SETUP_HOME_SCORE = 25;

type ScoredCard = Pick<DecisionCard, 'kind' | 'rank' | 'curatorTier' | 'roomNeedsYou' | 'isDoubtful'>;

export function decisionCardHomeScore(card: ScoredCard): number {
  const { kind, rank, curatorTier, roomNeedsYou, isDoubtful } = card;
  const isContext = curatorTier === 'context' || curatorTier === 'low';
  if (kind === 'scan_result') return RANK_TIER_ANCHOR[isContext ? 'context' : 'worth_knowing'];
  const base = decisionHomeScore(rank);
  const place = base - DECISION_HOME_SCORE[decisionRankBucket(rank)];
  if (kind === 'setup' && decisionRankBucket(rank) === 'normal') return SETUP_HOME_SCORE + place / NUDGE;
  if (decisionIsCritical(rank)) return base;
  if (isDoubtful) return RANK_TIER_ANCHOR.context + place;
  // Nobody has judged yet whether a stranger wants to cheat: customers whose mail was judged stand above.
  if (!curatorTier) return kind === 'mail_sender' ? RANK_TIER_ANCHOR.worth_knowing - NUDGE + place : base;
  const tier = isContext ? (roomNeedsYou ? 'worth_knowing' : 'context') : curatorTier;
  return RANK_TIER_ANCHOR[tier] + place;
}

export function decisionHomeCandidate(
  card: DecisionCard,
  programs: readonly HomeProgram[],
): HomeCandidate<HomeEntry> {
  const { id, programId, rank } = card;
  const program = programs.find((known) => known.id === programId);
  return {
    id,
    value: { type: 'decision', card },
    groupKey: programId ? `program:${programId}` : `decision:${id}`,
    groupLabel: program?.name ?? null,
    groupHref: program?.route ?? null,
    kind: 'action',
    score: decisionCardHomeScore(card),
    critical: decisionIsCritical(rank),
    placedFirst: holdsWorkUp(card),
    // They come in their order. Ids are random, and would put equals into another order in each workspace.
    stableOrderKey: '',
  };
}
