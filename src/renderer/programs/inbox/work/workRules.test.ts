/*
 * Checks the rules of the Work list without rendering anything. Small views are built from fixture
 * senders and lines, an order is taken from one view, and later views are laid over it to see what
 * stays, drops out, waits or counts as moved. The chips are then tested for counting, filtering
 * and fitting. A last table pairs the results of several wording helpers with the text they should
 * give.
 */
import { describe, expect, test } from 'vitest';
import { avatarInitials, senderDateRange } from '#renderer/cards/senders/senderDisplay.ts';
import { inboxDetailParts, inboxTakeawayTag } from '../notes/takeaways.ts';
import { lineOf, senderOf, viewOf } from './sender.fixture.ts';
import { inboxShortAddress, inboxSinceText } from './statusWords.ts';
import { filterWork, fitChips, workChips } from './workChips.ts';
import {
  followCards,
  moveSenderInOrder,
  orderWork,
  rowOf,
  takeOrder,
  type OrderedWork,
} from './workOrder.ts';

/**
 * Flattens a list to one string per sender, with section, name and rows, so that a single
 * comparison covers grouping and both orders.
 */
const shown = ({ cards, sectionOf }: OrderedWork) =>
  cards.map((card) => `${sectionOf(card)} ${card.name}: ${card.lines.map(rowOf).join(' ')}`);

describe('the kept order', () => {
  // In the expectations below, a line with a card id needs the owner and puts its sender under
  // 'needs'; the plain rows come out as 'handled'.
  const ana = senderOf('ana', [lineOf('a1', { cardId: 'card' })]);
  const bo = senderOf('bo', ['b1', 'b2', 'b3']);
  const cy = senderOf('cy', ['c1']);
  const order = takeOrder(viewOf(ana, bo, cy));

  test('drops what left and holds back what is new, also from a mark-all', () => {
    const list = orderWork(
      viewOf(senderOf('di', [lineOf('d1', { cardId: 'new' })]), cy, senderOf('bo', ['b4', 'b3', 'b1'])),
      order,
    );
    // The rows read b1 b3 although the live view has b3 first, because lines follow the kept
    // order.
    expect(shown(list)).toEqual(['handled bo: b1 b3', 'handled cy: c1']);
    // The two held mails are d1 and b4, and only d1 has a card. bo is listed although its older
    // rows are shown.
    expect(list.held).toEqual({ emails: 2, needYou: 1, senders: ['di', 'bo'] });
    // The ids stay in the live order of the mark-all, unlike the lines on the card.
    expect(list.cards[0]?.markRead).toMatchObject({ rowIds: ['b3', 'b1'], label: 'Mark all 2 from bo read' });
    expect([...list.moves].toSorted()).toEqual(['bo', 'cy']);
    expect(orderWork(viewOf(senderOf('bo', ['b4', 'b1'])), order).cards[0]?.markRead).toBeNull();
  });

  test('shows a row that changed its sender near its old place', () => {
    // b2 has gone from bo to al, and b3 from bo to cy. al has no row of its own in the order and
    // lands at 1.5, between bo and cy; cy keeps its place and shows b3 after its own c1.
    const view = viewOf(senderOf('al', ['b2']), senderOf('cy', ['b3', 'c1']), senderOf('bo', ['b1']));
    expect(shown(orderWork(view, order))).toEqual(['handled bo: b1', 'handled al: b2', 'handled cy: c1 b3']);
  });

  test('keeps a ranked sender where it is until it is moved, and its new mail held', () => {
    const view = viewOf(ana, cy, senderOf('bo', ['b4', 'b1'], { rankedLower: true }));
    expect(shown(orderWork(view, order))[1]).toBe('handled bo: b1');
    expect([...orderWork(view, order).moves]).toEqual(['bo']);
    const moved = orderWork(view, moveSenderInOrder(order, view, 'bo'));
    expect(shown(moved)).toEqual(['needs ana: a1', 'handled cy: c1', 'lower bo: b1']);
    expect(moved).toMatchObject({ held: { emails: 1 }, moves: new Set() });
  });

  test('follows a card to the newer mail of its conversation, across a moment without a line', () => {
    const view = viewOf(cy, senderOf('ana', [lineOf('a2', { cardId: 'card' })]));
    // The first view has no line for ana, yet the order still remembers that the card was on a1,
    // so the second can put a2 in its place.
    const followed = followCards(followCards(order, viewOf(cy)), view);
    expect(shown(orderWork(view, followed))).toEqual(['needs ana: a2', 'handled cy: c1']);
    // Checks identity, not equality: an order in which nothing moved comes back as the same
    // object.
    expect(followCards(followed, view)).toBe(followed);
  });
});

test('chips count lines, and a filtered sender stands where the mails that are shown belong', () => {
  const about = (row: string, key: string, order: number, word: string, cardId: string | null = null) =>
    lineOf(row, { cardId, facets: { category: { key, label: key, order }, topics: [{ word, rank: null }] } });
  const view = viewOf(
    senderOf('ana', [about('a1', 'needs', 0, 'quotes', 'card'), about('a2', 'fyi', 6, 'tax')]),
    senderOf('bo', [about('b1', 'news', 8, 'tax'), 'b2']),
  );
  // b2 counts in the total although it is given no category here. Categories follow their order
  // numbers 0, 6 and 8, topics their counts.
  expect(workChips(view)).toMatchObject({
    total: 4,
    categories: [{ key: 'needs' }, { key: 'fyi' }, { key: 'news' }],
    topics: [
      { key: 'tax', count: 2 },
      { key: 'quotes', count: 1 },
    ],
  });
  const list = orderWork(view, takeOrder(view));
  // ana stands under 'needs' for a1. With only a2 let through, it falls back to the section of
  // that mail.
  expect(shown(filterWork(list, { group: 'category', key: 'fyi' }))).toEqual(['handled ana: a2']);
  expect(shown(filterWork(list, { group: 'topic', key: 'tax' }))).toEqual([
    'handled ana: a2',
    'handled bo: b1',
  ]);
});

// Four chips of 50 with gaps of 10 span 230. At 200 the control and its gap leave 170, just enough
// for three; choosing the last chip pushes out the third. At 10 nothing fits, but the first and
// the chosen chip still show.
test.for([
  ['not measured', 0, 0, [0, 1, 2, 3]],
  ['an exact fit', 230, 0, [0, 1, 2, 3]],
  ['room for the control', 200, 0, [0, 1, 2]],
  ['the chosen chip last', 200, 3, [0, 1, 3]],
  ['too narrow for any', 10, 2, [0, 2]],
] as const)('chips on the row: %s', ([, available, active, expected]) => {
  expect(fitChips([50, 50, 50, 50], available, 20, 10, active).shown).toEqual(expected);
});

// The helpers run while this table is built, so one that throws stops the whole file from loading
// instead of failing its own row.
test.for([
  [avatarInitials('North Star Freight'), 'NF'],
  [avatarInitials('first.last@mail.example'), 'FL'],
  [avatarInitials('(Billing) Team'), 'T'],
  [avatarInitials(''), '?'],
  [senderDateRange('2026-10-05T12:00', '2026-10-09T12:00'), 'Oct 5 to 9'],
  [senderDateRange('2026-09-28T12:00', '2026-10-03T12:00'), 'Sep 28 to Oct 3'],
  [senderDateRange('never', '2026-10-03T12:00'), 'Oct 3'],
  [inboxTakeawayTag({ kind: 'action', date: '2026-11-03', endDate: '2026-11-05' }), 'Do by Nov 5'],
  [inboxTakeawayTag({ kind: 'heads_up', date: '2026-11-03', endDate: '2026-11-05' }), 'Nov 3 to Nov 5'],
  [inboxTakeawayTag({ kind: 'heads_up', date: '2026-11-03', endDate: '2026-11-03' }), 'Starts Nov 3'],
  [inboxTakeawayTag({ kind: 'optional', date: null, endDate: null }), 'Optional'],
  [
    inboxDetailParts('**Pay** by **Friday** or **')
      .map(({ text, bold }) => (bold ? `<${text}>` : text))
      .join(''),
    '<Pay> by <Friday> or **',
  ],
  [inboxSinceText('2025-10-05T12:00', new Date(2026, 5)), 'since Oct 5, 2025'],
  [inboxShortAddress('a.very.long.local.part@mail.example', 20), 'a.very…@mail.example'],
  [inboxShortAddress('no-at-sign-in-here', 9), 'no-a…here'],
])('words: %s is %s', ([actual, expected]) => {
  expect(actual).toBe(expected);
});
