/*
 * Builds sample Inbox data from as little input as possible: a view wraps senders, and a sender
 * turns row ids into lines. Defaults are filled in first and the `more` argument is spread last,
 * so it wins over derived values too.
 */
import {
  visibleLineCount,
  type SenderCard,
  type SenderCardView,
  type SenderLine,
} from '#shared/rooms/index.ts';

/** A line of the Inbox room. With a card it needs the owner. */
export const lineOf = (rowId: string, more: Partial<SenderLine> = {}): SenderLine => ({
  rowId,
  sourceItemId: rowId,
  sourceMessageId: rowId,
  workSessionId: null,
  deliverableId: null,
  deliverableRevision: null,
  title: `Mail ${rowId}`,
  summary: null,
  occurredAt: null,
  needsYou: Boolean(more.cardId),
  cardId: null,
  stage: { kind: 'no_action' },
  menu: [],
  row: { main: null, markRead: true, done: false, archive: true, more: [], gmailUrl: null },
  ...more,
});

export function senderOf(
  name: string,
  given: (string | SenderLine)[],
  more: Partial<SenderCard> = {},
): SenderCard {
  const lines = given.map((line) => (typeof line === 'string' ? lineOf(line) : line));
  // Leaves out lines that need the owner and lines without a row id. Marking all read takes two
  // rows: 'a', 'b' and a line with a card give a count of 2, while 'a' alone gives null.
  const rowIds = lines.flatMap(({ needsYou, rowId }) => (!needsYou && rowId) || []);
  return {
    senderKey: name,
    name,
    address: `${name}@mail.example`,
    count: lines.length,
    firstAt: null,
    lastAt: null,
    summary: null,
    summaryFrom: null,
    lines,
    visibleLines: visibleLineCount(lines),
    markRead:
      rowIds.length > 1 ? { count: rowIds.length, label: 'Mark all read', targets: [], rowIds } : null,
    preference: null,
    preferenceTarget: null,
    rankTarget: { keys: [`${name}@mail.example`], rank: null, learned: false },
    ...more,
  };
}

export const viewOf = (...cards: SenderCard[]): SenderCardView => ({
  workSessionId: null,
  cards,
  otherCardIds: [],
});
