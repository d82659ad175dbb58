/** Reading an expense card, and the writes that say what became of its import. */
import { timestamp } from '#main/db/index.ts';
import { conflict, ServiceError } from '#main/lib/index.ts';
import { changeCard, getRoomRecord } from '#main/rooms/cards/index.ts';
import { SAME_ACTION, type ExpenseAction, type ExpenseCandidate } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';

export interface CardAddress {
  workspaceId: string;
  programId: string;
  id: string;
}

export type ExpenseCard = RoomResult & { expenseCandidate: ExpenseCandidate };

/**
 * Only an unknown outcome can give the card a wording of its own, apart from the error kept on the
 * action.
 */
export type ImportOutcome =
  | { state: 'confirmed'; purchaseId: string; docNumber: string }
  | { state: 'failed_before_submission'; error: string }
  | { state: 'outcome_unknown'; error: string; cardError?: string };

export const readCard = ({ workspaceId, programId, id }: CardAddress): RoomResult =>
  getRoomRecord(workspaceId, programId, id).result;

/**
 * Both are needed: a card may have the work type and no candidate yet, and callers rely on the
 * candidate being there.
 */
export const isExpenseCard = (card: RoomResult): card is ExpenseCard =>
  card.workType === 'expense_candidate' && card.expenseCandidate !== undefined;

/** The card as the owner saw it, or one of the two refusals. */
export function expenseAsSeen(
  at: CardAddress,
  revision: number,
  { changed, noExpense }: { changed: string; noExpense: string },
): ExpenseCard {
  const card = readCard(at);
  // The revision is checked first, so a card that has changed and is no longer an expense is
  // reported as changed.
  if (card.revision !== revision) throw conflict(changed);
  if (!isExpenseCard(card)) throw new ServiceError('BAD_REQUEST', noExpense);
  return card;
}

/** Writes on the revision that `card` was read at. */
export const writeExpense = (
  at: CardAddress,
  card: ExpenseCard,
  candidate: Partial<ExpenseCandidate>,
  fields: Partial<RoomResult> = {},
): RoomResult =>
  changeCard(at, card.revision, () => ({
    ...card,
    ...fields,
    expenseCandidate: { ...card.expenseCandidate, ...candidate },
  }));

/** On the card as it is by now. An import that has been settled meanwhile stays as it is. */
export function settleImport(at: CardAddress, actionId: string, outcome: ImportOutcome): RoomResult {
  // Read anew, since the card may have been written while the submission was under way.
  const card = readCard(at);
  const action = card.expenseCandidate?.action;
  // Another action id means that the outcome belongs to an import the card no longer holds. The
  // card is returned unwritten.
  if (!isExpenseCard(card) || action?.id !== actionId) return card;
  const { state } = outcome;
  // Reporting 'confirmed' twice writes once: the second call finds the state already there. Moves
  // that `SAME_ACTION` does not list for the present state are dropped in the same way.
  if (action.state === state || !SAME_ACTION[action.state].includes(state)) return card;
  // `fields` comes after the cleared error, so an old message goes unless the new outcome brings
  // its own.
  const write = (change: Partial<ExpenseAction>, fields: Partial<RoomResult>) =>
    writeExpense(at, card, { action: { ...action, ...change, state } }, { error: undefined, ...fields });

  switch (outcome.state) {
    case 'confirmed': {
      const { purchaseId, docNumber } = outcome;
      return write(
        { providerReference: { purchaseId, docNumber }, resolvedAt: timestamp(), error: null },
        { status: 'completed', reviewed: true, receipt: purchaseId },
      );
    }
    case 'failed_before_submission':
      return write(
        { resolvedAt: timestamp(), error: outcome.error },
        { status: 'needs_review', reviewed: false },
      );
    // No `resolvedAt` is set, as the import is still open. The card shows `cardError`, or the
    // action's error when that is left out.
    case 'outcome_unknown': {
      const { error, cardError = error } = outcome;
      return write({ error }, { status: 'unconfirmed', reviewed: false, error: cardError });
    }
  }
}
