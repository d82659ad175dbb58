/** One card pays for many receipts, so what the owner has said of it once is not asked again. */
import { sql } from 'drizzle-orm';
import { createLogger } from '#main/log/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { applyExpensePicks, expenseRef } from '#shared/expenses/index.ts';
import { programCardIsLocked } from '#shared/rooms/index.ts';
import { cardDigitsIn } from '../books/accounts.ts';
import { expenseChoicesFor } from '../books/questionChoices.ts';
import { isExpenseCard, writeExpense, type CardAddress, type ExpenseCard } from './expenseCard.ts';

const log = createLogger('expense-choices');

const digitsOf = ({ expenseCandidate: { sourceEvidence } }: ExpenseCard): string[] =>
  cardDigitsIn(sourceEvidence);

/** The other expenses of the same books whose receipts name the card. */
function paidAlike({ workspaceId, programId, id }: CardAddress, card: ExpenseCard) {
  const digits = digitsOf(card);
  if (digits.length !== 1) return [];
  const isNamed = sql`payload LIKE ${`%${digits[0]}%`}`;
  return listRoomRecords(workspaceId, programId, isNamed).flatMap(({ row, result }) =>
    row.id !== id &&
    isExpenseCard(result) &&
    result.expenseCandidate.companyId === card.expenseCandidate.companyId &&
    digitsOf(result).join() === digits.join()
      ? [{ id: row.id, card: result }]
      : [],
  );
}

/** The account that the owner has picked, or approved with an entry. A reading's guess is not passed on. */
function ownersAccount({ expenseCandidate: { sourceAccountRef, action }, values }: ExpenseCard) {
  const isOwners =
    sourceAccountRef &&
    (action?.state === 'confirmed' || Object.values(values).includes(sourceAccountRef.name));
  return isOwners ? sourceAccountRef.id : undefined;
}

function paidFrom({ workspaceId, programId }: CardAddress, card: ExpenseCard, accountId: string) {
  const missing = expenseChoicesFor(workspaceId, programId, card, () => []);
  for (const { key, options = [] } of missing) {
    const option = options.find((it) => {
      const ref = expenseRef(it);
      return ref?.kind === 'qbo_account' && ref.field === 'source' && ref.id === accountId;
    });
    if (option) return applyExpensePicks({ ...card, missing }, { [key]: option.label });
  }
  return undefined;
}

/** After the owner's pick: answers the same question on the cards that wait with it. */
export function shareWhatPaid(at: CardAddress, card: ExpenseCard): void {
  const accountId = ownersAccount(card);
  if (!accountId) return;
  for (const other of paidAlike(at, card)) {
    const { action, sourceAccountRef } = other.card.expenseCandidate;
    if (action || sourceAccountRef || programCardIsLocked(other.card.status)) continue;
    const address = { ...at, id: other.id };
    try {
      const answered = paidFrom(address, other.card, accountId);
      if (answered) writeExpense(address, answered, {});
    } catch (err) {
      log.warn({ err, cardId: other.id }, 'What paid for a receipt could not be taken from another');
    }
  }
}

/** After a reading that found no account: the card with what the owner has said of the same payer. */
export function withKnownPayer(at: CardAddress, card: ExpenseCard): ExpenseCard {
  if (card.expenseCandidate.sourceAccountRef) return card;
  const accountId = paidAlike(at, card)
    .map((other) => ownersAccount(other.card))
    .find(Boolean);
  return (accountId && paidFrom(at, card, accountId)) || card;
}
