/*
 * Times how long it takes to carry an existing order over to a new answer and derive the chips
 * from it. The order is taken once from the first view; each round then applies it to a view with
 * the same senders and lines reversed.
 */
import { senderOf, viewOf } from '#renderer/programs/inbox/work/sender.fixture.ts';
import { workChips } from '#renderer/programs/inbox/work/workChips.ts';
import { followCards, orderWork, takeOrder } from '#renderer/programs/inbox/work/workOrder.ts';
import type { Figure } from './measuring.ts';

const SENDERS = 400;
const LINES = 5;
const ROUNDS = 31;

/** What each answer costs the window before it draws: 2,000 lines, all of them in another order. */
export function run(): Figure[] {
  const cards = Array.from({ length: SENDERS }, (_, at) =>
    senderOf(
      `sender ${at}`,
      Array.from({ length: LINES }, (__, line) => `${at}:${line}`),
    ),
  );
  const order = takeOrder(viewOf(...cards));
  // Sender 399 now comes first, and its lines run from 4 down to 0.
  const view = viewOf(...cards.toReversed().map((card) => ({ ...card, lines: card.lines.toReversed() })));
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    workChips(orderWork(view, followCards(order, view)));
    return performance.now() - start;
  }).toSorted((a, b) => a - b);
  // Of 31 sorted times, index 15 is the middle one.
  return [{ name: 'ordering an answer', value: times[ROUNDS >> 1] ?? 0, unit: 'ms', limit: 5 }];
}
