/** The order of Work: what needs the owner, what waits to be sorted, and the rest. */
import { compareText, rankProgramWorkCandidates } from '#main/rooms/reviews/index.ts';
import type { OwnerRank } from '#shared/rooms/index.ts';
import { isPlaceholder } from '../ledger/rows.ts';
import { inboxOwnerRank, type InboxRanking } from '../triage/ownerRanking.ts';
import { openCardOf, type InboxWorkRow, type LinkedCard } from './workRows.ts';

export interface InboxWorkEntry {
  row: InboxWorkRow;
  kind: 'card' | 'unsorted' | 'line';
  card: LinkedCard | null;
  ownerRank: OwnerRank | null;
}

export const addressOf = ({ senderAddress }: InboxWorkRow): string | null =>
  senderAddress?.trim().toLowerCase() || null;

/**
 * A placeholder row gets no rank at all. Before a mail is sorted, its triage fields are undefined
 * and only the sender, the note-to-self flag and the claim can count.
 */
export function inboxRowRank(row: InboxWorkRow, ranking: InboxRanking) {
  if (isPlaceholder(row)) return { rank: null, rule: null };
  const { noteToSelf, claimLabel, triage } = row;
  const sorted = {
    category: triage?.category,
    suspicious: triage?.signals.suspicious,
    topics: triage?.topics,
  };
  return inboxOwnerRank(
    { senderKey: addressOf(row), noteToSelf, claimed: Boolean(claimLabel), ...sorted },
    ranking,
  );
}

/** Mail that is dealt with for now, or that only wants to sell. */
const sinks = ({ claimLabel, unsubscribed, remindAt, triage }: InboxWorkRow): boolean =>
  Boolean(claimLabel || remindAt) || unsubscribed || triage?.category === 'promotional';

/**
 * Lower comes first: 0 for raised, 1 for plain mail, 2 for mail that sinks, 3 for any other owner
 * rank. The owner's rank is asked first, so a raised sender stays on top even with a promotional
 * mail.
 */
function subOrder({ ownerRank, row }: InboxWorkEntry): number {
  if (ownerRank) return ownerRank === 'raise' ? 0 : 3;
  return sinks(row) ? 2 : 1;
}

/**
 * The shared ranking returns ids only, so the entries are found again by row id. An id without an
 * entry would drop out instead of leaving a hole.
 */
function bestFirst(entries: readonly InboxWorkEntry[]): InboxWorkEntry[] {
  const byId = new Map(entries.map((entry) => [entry.row.rowId, entry]));
  const candidates = entries.map(({ row, card, ownerRank }) => ({
    id: row.rowId,
    sourceItemId: row.messageId,
    occurredAt: row.receivedAt,
    confidence: row.triage?.confidence,
    reasonKey: row.triage?.category,
    signals: row.triage?.signals,
    ownerRank,
    priority: card?.result.priority,
  }));
  return rankProgramWorkCandidates(candidates, false).flatMap(({ id }) => byId.get(id) ?? []);
}

export function rankInboxWork(input: {
  rows: readonly InboxWorkRow[];
  cards: ReadonlyMap<string, LinkedCard>;
  ranking: InboxRanking;
}): InboxWorkEntry[] {
  const entries = input.rows.map((row): InboxWorkEntry => {
    const ownerRank = inboxRowRank(row, input.ranking).rank;
    const card = openCardOf(row, input.cards);
    if (card) return { row, kind: 'card', card, ownerRank };
    // An open card has already won by here, whatever the state of the row. A failed sort counts as
    // unsorted, like a new mail.
    const kind = row.state === 'new' || row.state === 'failed' ? 'unsorted' : 'line';
    return { row, kind, card: null, ownerRank };
  });
  // A kind without entries is absent from the groups, hence the empty defaults.
  const { card = [], unsorted = [], line = [] } = Object.groupBy(entries, ({ kind }) => kind);
  // Unsorted mail has no triage to rank by, so it goes newest first, with the row id to settle
  // equal times. Lines are ranked first and then sorted by `subOrder`; that sort is stable, so the
  // best-first order survives within each of its groups.
  return [
    ...bestFirst(card),
    ...unsorted.toSorted(
      ({ row: a }, { row: b }) => compareText(b.receivedAt, a.receivedAt) || compareText(a.rowId, b.rowId),
    ),
    ...bestFirst(line).toSorted((a, b) => subOrder(a) - subOrder(b)),
  ];
}
