/*
 * Weighs the agent's judgment on an e-mail against the facts Gmail holds about it. Each item falls
 * into one evidence class: backed by a fact, contradicted by one, or resting on judgment alone.
 * The clearance list builds on that by grouping items by sender and class and sorting the rows
 * with scores from ranking.ts, so urgency means the same here as in the ranking of cards. Small
 * helpers turn the facts into labels and give the latest time and sorted ids of a group.
 */
import type { GmailFacts } from '#shared/email/gmailSnapshot.ts';
import {
  evidenceClassSchema,
  OTHER_SENDERS_LABEL,
  type ClearanceRow,
  type EvidenceClass,
  type ProgramWorkClassification,
} from '#shared/rooms/index.ts';
import { candidateOf, rankProgramWorkCandidates } from './ranking.ts';
import { compareText } from './texts.ts';

/** What backs the agent's call that an e-mail does not need the owner. */

const CONFLICT_ANSWERED_REASONS = new Set(['already_handled']);
/**
 * Reasons that say nothing is wanted from the owner. Signals of need contradict them, but
 * evidenceClass calls that a conflict only when the facts also mark the mail as routine.
 */
const CONFLICT_CLEARED_REASONS = new Set([
  'worth_knowing',
  'receipt',
  'notification',
  'newsletter',
  'promotion',
]);
/** Not a request or a far deadline: every advertisement has those. */
const CONFLICT_EXPLANATION_KEYS = new Set([
  'high_consequence',
  'overdue',
  'due_soon',
  'user_promised',
  'priority_relationship',
]);

const CATEGORY_LABELS = new Map([
  ['promotions', 'Promotions'],
  ['social', 'Social'],
  ['forums', 'Forums'],
  ['updates', 'Updates'],
  ['personal', 'Personal'],
]);
/** Updates is not among them: Gmail puts bills and warnings there. */
const ROUTINE_CATEGORIES = new Set(['promotions', 'social', 'forums']);
/**
 * The order of the options in the shared enum is the order of the classes in the clearance list,
 * so moving an option there moves rows here.
 */
const CLASS_ORDER = evidenceClassSchema.options;

/** An invitation is sent by a machine and still wants an answer. */
const isRoutineFact = (facts: GmailFacts): boolean =>
  facts.calendarInvite?.method !== 'REQUEST' &&
  (facts.listUnsubscribe ||
    facts.precedenceBulk ||
    facts.autoSubmitted ||
    facts.categories.some((category) => ROUTINE_CATEGORIES.has(category)));

/**
 * True when the last message is not the owner's and either no reply is known or mail came in after
 * it: a reply at 09:00 and mail at 10:00 gives true, equal times give false. The times are
 * compared as text, which works while both have the same format.
 */
const awaitsOwner = ({ latestFromUser, userRepliedAt, latestInboundAt }: GmailFacts): boolean =>
  !latestFromUser && (!userRepliedAt || (latestInboundAt ?? '') > userRepliedAt);

/**
 * Ranks a list of one item just to obtain its explanation keys, so that the corrections in
 * effectiveSignals apply here too. The score and the provisional flag play no part.
 */
const signalsNeed = (item: ProgramWorkClassification): boolean =>
  rankProgramWorkCandidates([candidateOf(item)], true).some(({ ranking }) =>
    ranking.explanationKeys.some((key) => CONFLICT_EXPLANATION_KEYS.has(key)),
  );

/**
 * The order of the checks matters. Suspicious items leave before any fact can speak for them, and
 * conflicts are found before a fact class is given. A newsletter with List-Unsubscribe and a
 * due_soon deadline is a conflict; without such a signal it is fact_routine. When the owner wrote
 * last, fact_answered wins over fact_routine.
 */
export function evidenceClass(item: ProgramWorkClassification): EvidenceClass {
  const { facts, reasonKey } = item;
  if (item.disposition === 'needs_user' || !facts) return 'judgment';
  if (reasonKey === 'untrusted_instruction' || item.rankingSignals.suspicious) return 'judgment';
  if (CONFLICT_ANSWERED_REASONS.has(reasonKey) && awaitsOwner(facts)) return 'conflict';
  const routine = isRoutineFact(facts);
  if (routine && CONFLICT_CLEARED_REASONS.has(reasonKey) && signalsNeed(item)) return 'conflict';
  if (facts.latestFromUser) return 'fact_answered';
  return routine ? 'fact_routine' : 'judgment';
}

export function evidenceFacts(facts: GmailFacts | null): string[] {
  // An unset flag or a category without a label yields false, and the filter removes it, so the
  // labels keep this fixed order.
  if (!facts) return [];
  return [
    facts.latestFromUser && 'You replied',
    facts.listUnsubscribe && 'List-Unsubscribe',
    facts.precedenceBulk && 'Bulk sender',
    facts.autoSubmitted && 'Automated notice',
    ...facts.categories.map((category) => CATEGORY_LABELS.get(category) ?? false),
  ].filter((label) => label !== false);
}

export const latestOccurrence = (items: readonly ProgramWorkClassification[]): string =>
  items.reduce((latest, { sourceOccurredAt: at }) => (at && at > latest ? at : latest), '');

export const sortedIds = (items: readonly ProgramWorkClassification[]): string[] =>
  items.map(({ sourceItemId }) => sourceItemId).toSorted(compareText);

/**
 * Carries the sort keys beside the row; they are dropped once the rows are in order.
 */
interface WeighedRow {
  row: ClearanceRow;
  best: number;
  leastConfidence: number;
  latest: string;
}

/** A sender has one row in each class, so the name decides. */
const clearanceRowTieBreak = (a: WeighedRow, b: WeighedRow) => compareText(a.row.actor, b.row.actor);

function compareWithinClass(a: WeighedRow, b: WeighedRow): number {
  // Looking at the class of `a` is enough, since the caller gets here only when both rows have the
  // same class. Routine senders with fewer items come first. For conflict and judgment the higher
  // score leads, and at equal scores a confidence of 0.4 comes before 0.9.
  switch (a.row.evidenceClass) {
    case 'fact_answered':
      return compareText(b.latest, a.latest);
    case 'fact_routine':
      return a.row.sourceItemIds.length - b.row.sourceItemIds.length;
    case 'conflict':
    case 'judgment':
      return b.best - a.best || a.leastConfidence - b.leastConfidence;
  }
}

/** One row for each sender and class; what most deserves a second look comes first. */
export function rankClearanceRows(members: readonly ProgramWorkClassification[]): ClearanceRow[] {
  const rows: WeighedRow[] = [];
  for (const [actor, ofActor] of Map.groupBy(
    members,
    (item) => item.sourceActor?.trim() || OTHER_SENDERS_LABEL,
  )) {
    for (const [evidence, items] of Map.groupBy(ofActor, evidenceClass)) {
      // Confidence is set to null because it would add up to 20 points and lift the rows that the
      // agent is surest of; leastConfidence weighs it the other way. Recency is measured within
      // this group alone.
      const ranked = rankProgramWorkCandidates(
        items.map((item) => ({ ...candidateOf(item), confidence: null })),
        true,
      );
      // groupBy makes no empty groups, so Math.max and Math.min always have a value to work on. An
      // item without a confidence counts as 1 and does not pull its row forward.
      rows.push({
        row: { actor, evidenceClass: evidence, sourceItemIds: sortedIds(items) },
        best: Math.max(...ranked.map(({ ranking }) => ranking.score)),
        leastConfidence: Math.min(...items.map(({ confidence }) => confidence ?? 1)),
        latest: latestOccurrence(items),
      });
    }
  }
  const place = ({ row }: WeighedRow) => CLASS_ORDER.indexOf(row.evidenceClass);
  return rows
    .toSorted((a, b) => place(a) - place(b) || compareWithinClass(a, b) || clearanceRowTieBreak(a, b))
    .map(({ row }) => row);
}
