/** Closing an expense that is not to be posted: a twin, a superseded card, a skipped one. */
import { timestamp } from '#main/db/index.ts';
import { withPriorAction, type ExpenseCandidate } from '#shared/expenses/index.ts';
import { MAX_CARD_FINDING, type RoomResult } from '#shared/rooms/index.ts';
import { writeExpense, type CardAddress, type ExpenseCard } from './expenseCard.ts';

/** What the owner said as he sent mails here counts for each of them, but answers no question about this one. */
export const SAID_ON_SENDING = 'said_when_sending_it_here';

export const hasAnswer = ({ values }: Pick<RoomResult, 'values'>): boolean =>
  Object.entries(values).some(([key, answer]) => key !== SAID_ON_SENDING && answer.trim());

/** The card's write refuses this for an import whose outcome is open. */
export const withoutImport = ({ action, priorActions }: ExpenseCandidate): Partial<ExpenseCandidate> =>
  action ? { action: null, priorActions: withPriorAction(priorActions, action) } : {};

/** What a card says that waits for the owner. Once it is closed, neither is true. */
export const WAITING_NOTES = {
  open: 'A detail is missing before this can be logged.',
  ready: 'Ready for your review.',
};

/** `why` goes before the finding. `reading`: what has found it out. */
export const closeUnposted = (
  at: CardAddress,
  card: ExpenseCard,
  why: string,
  reading = card.lastResolution,
): RoomResult =>
  writeExpense(at, card, withoutImport(card.expenseCandidate), {
    status: 'completed',
    reviewed: true,
    error: undefined,
    resolutionBlocker: undefined,
    missing: [],
    lastResolution: reading,
    finding: (why + (Object.values(WAITING_NOTES).includes(card.finding) ? '' : card.finding))
      .trim()
      .slice(0, MAX_CARD_FINDING),
    actionReceipts: [
      ...card.actionReceipts,
      { action: 'review_output', status: 'completed', at: timestamp() },
    ],
  });
