/**
 * The main process ranks Work anew with every answer. The owner sees it through the order that they were
 * shown: what has left drops out, what is new waits, and nothing changes places.
 */
import { inboxMarkAllLabel } from '#shared/inbox/index.ts';
import { INBOX_FACET_NOT_SORTED } from '#shared/inbox/views.ts';
import {
  visibleLineCount,
  type SenderCard,
  type SenderCardView,
  type SenderLine,
} from '#shared/rooms/index.ts';

export const WORK_SECTIONS = ['needs', 'unsorted', 'handled', 'lower'] as const;
export type WorkSection = (typeof WORK_SECTIONS)[number];

/**
 * Holds keys and rows instead of cards, so it can outlive the view it was taken from. The
 * functions that change an order return a new one and leave theirs as it was.
 */
export interface KeptOrder {
  senders: { key: string; section: WorkSection; rows: string[] }[];
  /** By room card: the row on which it was last seen. */
  cardRows: ReadonlyMap<string, string>;
}

export interface OrderedWork {
  cards: SenderCard[];
  sectionOf: (sender: SenderCard) => WorkSection;
  held: { emails: number; needYou: number; senders: string[] };
  /** The senders whose live place is not the one shown. */
  moves: ReadonlySet<string>;
}

/**
 * Kept rows and live lines are matched by this string alone, so both sides have to go through
 * here.
 */
export const rowOf = (line: SenderLine): string => line.rowId ?? line.sourceItemId;

/**
 * The tests run from strongest to weakest: one line that needs the owner outweighs the rest. A
 * single line with another category, or with no facets, is enough to leave 'unsorted', while a
 * card without lines lands there because `every` holds for an empty list.
 */
export function workSectionOf({ lines, rankedLower }: SenderCard): WorkSection {
  if (lines.some(({ needsYou }) => needsYou)) return 'needs';
  if (lines.every(({ facets }) => facets?.category.key === INBOX_FACET_NOT_SORTED.key)) return 'unsorted';
  return rankedLower ? 'lower' : 'handled';
}

/**
 * Compares by identity and position, so an equal line in a new object counts as different.
 */
const isSame = <Item>(a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, at) => item === b[at]);

const knownRows = ({ senders }: KeptOrder) => new Set(senders.flatMap(({ rows }) => rows));

export function takeOrder({ cards }: SenderCardView): KeptOrder {
  const carriers = cards.flatMap(({ lines }) =>
    lines.flatMap((line) => (line.cardId ? [[line.cardId, rowOf(line)] as const] : [])),
  );
  return {
    senders: cards.map((card) => ({
      key: card.senderKey,
      section: workSectionOf(card),
      rows: card.lines.map(rowOf),
    })),
    cardRows: new Map(carriers),
  };
}

/**
 * A conversation's card passes to each newer mail. That mail takes the old one's place: held back, it
 * would take the card away from under the owner. Answers the same order when no card has moved.
 */
export function followCards(order: KeptOrder, { cards }: SenderCardView): KeptOrder {
  const known = knownRows(order);
  const cardRows = new Map(order.cardRows);
  const successors = new Map<string, string>();
  let hasChanged = false;
  for (const line of cards.flatMap(({ lines }) => lines)) {
    const row = rowOf(line);
    const before = line.cardId ? cardRows.get(line.cardId) : row;
    // Skips lines without a card, cards still on their row, and an unseen card on an unseen row.
    // The last is plainly new mail and has to stay held.
    if (!line.cardId || before === row || (!before && !known.has(row))) continue;
    if (before && !known.has(row)) successors.set(before, row);
    cardRows.set(line.cardId, row);
    hasChanged = true;
  }
  if (!hasChanged) return order;
  // The newer row goes in front and the old one stays: with a1 followed by a2, ['a1'] becives
  // ['a2', 'a1']. If a1 has left the view, orderWork finds no line for it and it drops out.
  const withSuccessor = (row: string) => [successors.get(row) ?? [], row].flat();
  return {
    senders: order.senders.map((entry) => ({ ...entry, rows: entry.rows.flatMap(withSuccessor) })),
    cardRows,
  };
}

/** The card with only these lines. Its mark-all never reaches a mail that the owner cannot see. */
export function keptCard(card: SenderCard, lines: SenderLine[]): SenderCard {
  if (isSame(lines, card.lines)) return card;
  // Sorted as text, which is chronological only while the times share one sortable format.
  const times = lines.flatMap(({ occurredAt }) => occurredAt ?? []).toSorted();
  const kept = new Set(lines.map(rowOf));
  const rowIds = card.markRead?.rowIds?.filter((row) => kept.has(row)) ?? [];
  const label = inboxMarkAllLabel(rowIds.length, lines.length, card.address ? card.name : null);
  // A mark-all survives only with two or more rows left, and its count, ids and label are all
  // worked out again from those.
  return {
    ...card,
    lines,
    count: lines.length,
    visibleLines: visibleLineCount(lines),
    firstAt: times[0] ?? card.firstAt,
    lastAt: times.at(-1) ?? card.lastAt,
    markRead:
      card.markRead && rowIds.length > 1 ? { ...card.markRead, count: rowIds.length, rowIds, label } : null,
  };
}

interface Placed {
  live: SenderCard;
  lines: SenderLine[];
  position: number;
  section: WorkSection;
}

function movesOf(placed: readonly Placed[], view: SenderCardView): Set<string> {
  const moves = new Set<string>();
  const staying = placed.filter(({ live, lines, section }) => {
    // Held lines are left out of the comparison, so new mail alone does not make a sender count as
    // moved.
    const shown = new Set(lines);
    const staysInSection = workSectionOf(live) === section;
    if (
      !staysInSection ||
      !isSame(
        lines,
        live.lines.filter((line) => shown.has(line)),
      )
    )
      moves.add(live.senderKey);
    return staysInSection;
  });
  // Places are compared within a section and only among senders that stay in it, so one that
  // leaves does not make the others look moved. Kept bo, cy against live cy, bo differs at both
  // places and reports both.
  for (const section of WORK_SECTIONS) {
    const kept = staying.filter((one) => one.section === section).map(({ live }) => live);
    const members = new Set(kept);
    view.cards
      .filter((card) => members.has(card))
      .forEach((card, at) => {
        if (card !== kept[at]) moves.add(card.senderKey);
      });
  }
  return moves;
}

export function orderWork(view: SenderCardView, order: KeptOrder): OrderedWork {
  const keptAt = new Map<string, { key: string; position: number; section: WorkSection; line: number }>();
  order.senders.forEach(({ key, section, rows }, position) =>
    rows.forEach((row, line) => keptAt.set(row, { key, position, section, line })),
  );

  const placed: Placed[] = [];
  const held: OrderedWork['held'] = { emails: 0, needYou: 0, senders: [] };
  for (const live of view.cards) {
    const fresh = live.lines.filter((line) => !keptAt.has(rowOf(line)));
    held.emails += fresh.length;
    held.needYou += fresh.filter(({ needsYou }) => needsYou).length;
    if (fresh.length > 0) held.senders.push(live.senderKey);

    const known = live.lines.flatMap((line) => {
      const at = keptAt.get(rowOf(line));
      return at ? { line, at } : [];
    });
    const own = known.filter(({ at }) => at.key === live.senderKey).toSorted((a, b) => a.at.line - b.at.line);
    // Rows that were shown under another sender.
    const strays = known.filter(({ at }) => at.key !== live.senderKey);
    // The first known row decides place and section. A sender without one is not shown at all and
    // counts only in `held`.
    const [first] = [...own, ...strays];
    if (!first) continue;
    // Half a step puts a sender known only by strays right behind the one that had the row: taken
    // from position 1 it gets 1.5, before the sender at 2.
    const position = first.at.position + (own.length > 0 ? 0 : 0.5);
    placed.push({
      live,
      lines: [...own, ...strays].map(({ line }) => line),
      position,
      section: first.at.section,
    });
  }
  placed.sort((a, b) => a.position - b.position);

  const sections = new Map(placed.map(({ live, section }) => [live.senderKey, section]));
  return {
    cards: placed.map(({ live, lines }) => keptCard(live, lines)),
    // Looked up by key because keptCard may have replaced the card object.
    sectionOf: (sender) => sections.get(sender.senderKey) ?? workSectionOf(sender),
    held,
    moves: movesOf(placed, view),
  };
}

/** One sender goes to its live place. Its new mail stays held. */
export function moveSenderInOrder(order: KeptOrder, view: SenderCardView, key: string): KeptOrder {
  const livePlaces = new Map(view.cards.map(({ senderKey }, at) => [senderKey, at]));
  const place = livePlaces.get(key) ?? -1;
  const card = view.cards[place];
  // A key that is not in the view gives place -1 and therefore no card.
  if (!card) return order;
  const known = knownRows(order);
  const entry = {
    key,
    section: workSectionOf(card),
    rows: card.lines.map(rowOf).filter((row) => known.has(row)),
  };
  // The rows are taken from the other senders, since orderWork keeps one place per row and the
  // later entry would win.
  const own = new Set(entry.rows);
  const others = order.senders
    .filter((other) => other.key !== key)
    .map((other) => ({ ...other, rows: other.rows.filter((row) => !own.has(row)) }));
  // Goes before the first sender of its section that stands lower in the live view. Senders that
  // have left it count as infinitely low, and with no match the entry goes to the end.
  const next = others.findIndex(
    (other) => other.section === entry.section && (livePlaces.get(other.key) ?? Infinity) > place,
  );
  return { ...order, senders: others.toSpliced(next < 0 ? others.length : next, 0, entry) };
}
