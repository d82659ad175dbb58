/*
 * Puts everything that may need the owner into one order. Each candidate's signals are first
 * corrected by what the owner, the reason and the card say; from these come a band, a score and
 * the keys that explain them. Sorting goes by band first, so the score decides only inside a band.
 * Classifications are turned into candidates here, and a review's cards are ranked and stored as
 * an ordered list of ids on a copy of the session. Nothing passed in is changed.
 */
import {
  PROGRAM_WORK_BAND_ORDER,
  programWorkRankingSignalsSchema,
  type OwnerRank,
  type ProgramWorkClassification,
  type ProgramWorkRanking,
  type ProgramWorkRankingSignals as Signals,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';
import { compareText } from './texts.ts';

/**
 * These tables are indexed by the signal values, so a new value in the shared schema needs a
 * weight here. The points of all signals add up, and they compare items within one band.
 */
const consequenceWeight = { low: 0, medium: 120, high: 400 };
const deadlineWeight = { none: 0, upcoming: 80, due_soon: 220, overdue: 350 };
const commitmentWeight = { none: 0, waiting_on_other: 60, user_promised: 200 };
const relationshipWeight = { normal: 0, known: 60, priority: 160 };
const priorityWeight = { normal: 0, high: 100 };
const REQUEST_WEIGHT = 90;
/** More than recency, confidence and a request together, so that a lowered sender ends its band. */
const OWNER_LOWER_WEIGHT = 200;
/**
 * The newest time in a ranking earns this many points and each older distinct time one fewer, down
 * to 1.
 */
const RECENCY_STEPS = 30;
const CONFIDENCE_WEIGHT = 20;
const HIGH_CONFIDENCE = 0.8;

/**
 * `id` is what the caller gets back and may be a card's id, while `sourceItemId` stays the item's
 * own and settles ties.
 */
export interface RankingCandidate {
  id: string;
  sourceItemId: string;
  occurredAt?: string | null | undefined;
  confidence?: number | null | undefined;
  reasonKey?: string | null | undefined;
  signals?: Partial<Signals> | null | undefined;
  ownerRank?: OwnerRank | null | undefined;
  priority?: keyof typeof priorityWeight | null | undefined;
}

export interface RankedCandidate {
  id: string;
  ranking: ProgramWorkRanking;
}

/** The model's signals, with what is known for certain laid over them. */
export function effectiveSignals({ signals, ownerRank, reasonKey, priority }: RankingCandidate): Signals {
  // Parsing fills the signals that were omitted and returns a new object, so the assignments below
  // do not reach the candidate's own signals.
  const effective = programWorkRankingSignalsSchema.parse(signals ?? {});
  // The owner's choice replaces the model's view in both directions: 'lower' resets even a
  // priority relationship to normal.
  if (ownerRank) effective.relationshipImportance = ownerRank === 'raise' ? 'priority' : 'normal';
  if (reasonKey === 'reply_needed' || reasonKey === 'decision_action') effective.explicitRequest = true;
  // Fills a gap only, so a commitment of waiting_on_other is kept.
  if (reasonKey === 'deadline_or_commitment' && effective.commitmentState === 'none')
    effective.commitmentState = 'user_promised';
  // Lifts low to high and leaves medium alone. A low item on a high-priority card thus scores 400
  // + 100 and, unless suspicious, joins the urgent band; a medium one scores 120 + 100 and is not
  // urgent on that account.
  if (priority === 'high' && effective.consequence === 'low') effective.consequence = 'high';
  if (reasonKey === 'untrusted_instruction') effective.suspicious = true;
  return effective;
}

/**
 * The first match wins. A promise that is due soon is a commitment and not a request, while an
 * overdue one is urgent.
 */
function bandOf(signals: Signals): ProgramWorkRanking['band'] {
  // A fraud invents its urgency, and must not stand above a customer.
  if (signals.suspicious) return 'other';
  if (signals.consequence === 'high' || signals.deadlineState === 'overdue') return 'urgent';
  if (signals.commitmentState !== 'none') return 'commitment';
  if (signals.explicitRequest || signals.deadlineState !== 'none') return 'request';
  return signals.relationshipImportance === 'normal' ? 'other' : 'relationship';
}

function rankingOf(candidate: RankingCandidate, recency: number, provisional: boolean): ProgramWorkRanking {
  const signals = effectiveSignals(candidate);
  const { consequence, deadlineState, commitmentState, relationshipImportance, explicitRequest, suspicious } =
    signals;
  const confidence = candidate.confidence ?? 0;
  // For example, medium consequence (120), due_soon (220), a request (90), the newest time (30)
  // and a confidence of 0.85 (17) make 477. Lowering by the owner subtracts 200, so a score can be
  // negative.
  const score =
    consequenceWeight[consequence] +
    deadlineWeight[deadlineState] +
    commitmentWeight[commitmentState] +
    relationshipWeight[relationshipImportance] +
    (explicitRequest ? REQUEST_WEIGHT : 0) +
    priorityWeight[candidate.priority ?? 'normal'] +
    recency +
    Math.round(confidence * CONFIDENCE_WEIGHT) -
    (candidate.ownerRank === 'lower' ? OWNER_LOWER_WEIGHT : 0);
  // Deadline and commitment values serve as keys themselves, such as 'overdue' or 'user_promised'.
  // evidence.ts looks for some of these strings, so a renamed key has to change there as well.
  const explanationKeys = [
    consequence === 'high' && 'high_consequence',
    deadlineState !== 'none' && deadlineState,
    commitmentState !== 'none' && commitmentState,
    explicitRequest && 'explicit_request',
    relationshipImportance === 'priority' && 'priority_relationship',
    relationshipImportance === 'known' && 'known_relationship',
    suspicious && 'suspicious_content',
    recency > 0 && 'recent',
    confidence >= HIGH_CONFIDENCE && 'high_confidence',
    candidate.ownerRank === 'raise' && 'owner_raised',
    candidate.ownerRank === 'lower' && 'owner_lowered',
  ].filter((key) => key !== false);
  const stableTieBreakKey = candidate.sourceItemId;
  return { policyVersion: 1, band: bandOf(signals), score, explanationKeys, stableTieBreakKey, provisional };
}

/**
 * Missing and unparseable text both give null, so callers need one check and never see NaN.
 */
export function instantOf(text: string | null | undefined): number | null {
  const time = Date.parse(text ?? '');
  return Number.isNaN(time) ? null : time;
}

export const bandIndex = ({ band }: ProgramWorkRanking): number => PROGRAM_WORK_BAND_ORDER.indexOf(band);

/** The one order of everything that may need the owner, best first. */
export function rankProgramWorkCandidates(
  candidates: readonly RankingCandidate[],
  provisional: boolean,
): RankedCandidate[] {
  const timed = candidates.map((candidate) => ({ candidate, time: instantOf(candidate.occurredAt) }));
  // Equal times count once and share their points: 10:00, 10:00 and 09:00 earn 30, 30 and 29. From
  // the thirtieth distinct time on each earns 1, and an undated item earns 0. Points thus depend
  // on which candidates are ranked together, so scores from separate calls are not directly
  // comparable.
  const instants = [...new Set(timed.flatMap(({ time }) => time ?? []))].toSorted((a, b) => b - a);
  const recency = new Map<number | null, number>(
    instants.map((time, index) => [time, Math.max(RECENCY_STEPS - index, 1)]),
  );
  return timed
    .map(({ candidate, time }) => ({
      id: candidate.id,
      ranking: rankingOf(candidate, recency.get(time) ?? 0, provisional),
      time: time ?? 0,
    }))
    .toSorted(
      (a, b) =>
        bandIndex(a.ranking) - bandIndex(b.ranking) ||
        b.ranking.score - a.ranking.score ||
        b.time - a.time ||
        compareText(a.ranking.stableTieBreakKey, b.ranking.stableTieBreakKey),
    )
    .map(({ id, ranking }) => ({ id, ranking }));
}

/**
 * Sets neither ownerRank nor priority; rankedActions adds the priority from the card.
 */
export const candidateOf = (item: ProgramWorkClassification): RankingCandidate => ({
  id: item.sourceItemId,
  sourceItemId: item.sourceItemId,
  occurredAt: item.sourceOccurredAt,
  confidence: item.confidence,
  reasonKey: item.reasonKey,
  signals: item.rankingSignals,
});

type CardPriorities = ReadonlyMap<string, Pick<RankingCandidate, 'priority'>>;

/** The session's cards that still exist. One that serves two items stands where the better of them does. */
export function rankedActions(
  session: ProgramWorkSession,
  cards: CardPriorities,
  provisional: boolean,
): RankedCandidate[] {
  // The card's id replaces the item's, because the result lists cards. Cleared items, and items
  // whose card is not in the map, are dropped.
  const candidates = session.classifications.flatMap((item) => {
    const id = item.disposition === 'needs_user' ? item.workItemId : null;
    const card = id === null ? undefined : cards.get(id);
    return id !== null && card ? { ...candidateOf(item), id, priority: card.priority } : [];
  });
  // Duplicates are removed after sorting, so the first and best place of a card is the one kept. A
  // card serving items that score 300 and 120 in one band appears once, at 300. Set.add returns
  // the set, which is truthy, so the filter lets the first occurrence through.
  const seen = new Set<string>();
  return rankProgramWorkCandidates(candidates, provisional).filter(({ id }) => !seen.has(id) && seen.add(id));
}

/**
 * Rebuilds rankedItemIds from scratch, so a card that no longer exists also leaves the stored
 * order.
 */
export const applyRanking = (
  session: ProgramWorkSession,
  cards: CardPriorities,
  provisional: boolean,
): ProgramWorkSession => ({
  ...session,
  rankingProvisional: provisional,
  rankedItemIds: rankedActions(session, cards, provisional).map(({ id }) => id),
});
