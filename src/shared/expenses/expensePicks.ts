/*
 * Turns the owner's answers on an expense card into fields of the expense. expenseRefPicksAmong
 * first reduces free answers to labels of choices that set something, and silently drops the rest.
 * applyExpensePicks then takes those labels, throws on one it cannot place, and returns a new card
 * with the answered questions removed and the status worked out again. Both rely on expenseRef to
 * read what a choice sets.
 */
import type { QuestionChoice } from '../rooms/cardParts.ts';
import { resultStatus, type RoomResult } from '../rooms/roomResult.ts';
import { ServiceError } from '../serviceError.ts';
import { expenseChoiceRefSchema, type ExpenseCandidate, type ExpenseChoiceRef } from './expenseCandidate.ts';
import { expenseFieldsComplete } from './importability.ts';

/** The key of a question leads to the label of the choice that the owner picked. */
export type ExpensePicks = Record<string, string>;

export class ExpensePickError extends ServiceError {
  constructor(message: string) {
    super('BAD_REQUEST', message);
  }
}

/**
 * Undefined for a choice without a valid ref, such as a plain "Other"; picking that sets no field.
 */
export const expenseRef = (option: QuestionChoice | undefined): ExpenseChoiceRef | undefined =>
  expenseChoiceRefSchema.safeParse(option?.ref).data;

/** The answers that name one choice which sets something on the expense, by its label or else by its value. */
export function expenseRefPicksAmong(
  card: Pick<RoomResult, 'missing'>,
  values: Readonly<Record<string, string>>,
): ExpensePicks {
  const plain = (text: string) => text.trim().toLowerCase();
  return Object.fromEntries(
    Object.entries(values).flatMap(([key, answer]) => {
      const options = card.missing.find((question) => question.key === key)?.options ?? [];
      // An exact label wins over a value, and a value over a label in other letter case: with a
      // choice { value: '2', label: 'Savings' }, the answer "2" becomes the pick "Savings".
      const picked =
        options.find(({ label }) => label === answer) ??
        options.find(({ value }) => value === answer.trim()) ??
        options.find(({ label }) => plain(label) === plain(answer));
      // A pick travels as its label: of two accounts of one name, the first would be booked.
      const isUnique = options.filter(({ label }) => label === picked?.label).length === 1;
      return picked && isUnique && expenseRef(picked) ? [[key, picked.label]] : [];
    }),
  );
}

export function applyExpensePicks<Card extends RoomResult>(card: Card, picks: Readonly<ExpensePicks>): Card {
  if (card.workType !== 'expense_candidate' || !card.expenseCandidate) {
    throw new ExpensePickError('Only an expense card takes account picks.');
  }
  // A copy, so that a pick which throws halfway leaves the caller's card as it was.
  const candidate = { ...card.expenseCandidate };
  for (const [key, label] of Object.entries(picks)) {
    const question = card.missing.find((open) => open.key === key);
    if (!question) throw new ExpensePickError('That question is no longer open on this card. Reload it.');
    const ref = expenseRef(question.options?.find((option) => option.label === label));
    if (!ref) throw new ExpensePickError(`"${label}" is not one of the choices this card offered.`);
    Object.assign(candidate, fieldsSetBy(ref));
  }

  // With hasOwn, a question whose key is also a name on Object.prototype, such as "constructor",
  // does not count as answered.
  const missing = card.missing.filter(({ key }) => !Object.hasOwn(picks, key));
  // Only missing_info is lifted; a possible duplicate stays one whatever is answered.
  if (candidate.status === 'missing_info' && missing.length === 0 && expenseFieldsComplete(candidate)) {
    candidate.status = 'ready_for_review';
  }
  const next = { ...card, expenseCandidate: candidate, missing, values: { ...card.values, ...picks } };
  delete next.error;
  // The room has read the card and waited only for these answers.
  const { resolutionBlocker: blocker, lastResolution } = card;
  if (blocker?.kind === 'owner_input' && !blocker.toolName && lastResolution && missing.length === 0)
    delete next.resolutionBlocker;
  return { ...next, status: resultStatus(next) };
}

function fieldsSetBy(ref: ExpenseChoiceRef): Partial<ExpenseCandidate> {
  if (ref.kind === 'expense_field') {
    return ref.field === 'transactionDate' ? { transactionDate: ref.value } : { paymentType: ref.value };
  }
  const { id, name, paymentType } = ref;
  // A category leaves the payment type alone; a source account changes it only when its ref names
  // one.
  return ref.field === 'category'
    ? { categoryAccountRef: { id, name }, category: name }
    : { sourceAccountRef: { id, name }, destinationAccount: name, ...(paymentType && { paymentType }) };
}
