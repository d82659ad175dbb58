/** What the owner has said of one receipt counts for those that are alike, and is not asked again. */
import { or, sql } from 'drizzle-orm';
import { createLogger } from '#main/log/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { applyExpensePicks, expenseRef } from '#shared/expenses/index.ts';
import { programCardIsLocked } from '#shared/rooms/index.ts';
import { cardDigitsIn, type AccountField } from '../books/accounts.ts';
import { expenseChoicesFor, expenseQuestionKind } from '../books/questionChoices.ts';
import { isExpenseCard, writeExpense, type CardAddress, type ExpenseCard } from './expenseCard.ts';

const log = createLogger('expense-choices');

/** Stands in a receipt's text for an attachment that gave none. */
export const NO_READABLE_TEXT = 'no readable text';

type Ref = NonNullable<ExpenseCard['expenseCandidate']['sourceAccountRef']>;

const FIELDS: readonly AccountField[] = ['source', 'category'];

const refOf = ({ expenseCandidate: entry }: ExpenseCard, field: AccountField): Ref | null =>
  field === 'source' ? entry.sourceAccountRef : entry.categoryAccountRef;

const digitsOf = ({ expenseCandidate: { sourceEvidence } }: ExpenseCard): string[] =>
  cardDigitsIn(sourceEvidence);

/** The same goods of the same shop read alike but for amounts, dates and numbers. */
const wordsOf = ({ expenseCandidate: { vendor, sourceEvidence } }: ExpenseCard): string =>
  [vendor, ...sourceEvidence.split('\n').filter((line) => !line.includes(NO_READABLE_TEXT))]
    .join(' ')
    .replaceAll(/\d(?:[\d.,:/-]*\d)?/g, '0')
    .replaceAll(/\s+/g, ' ')
    .trim();

/** One card pays in many shops, but a category goes with what was bought. */
function isAlike(card: ExpenseCard, other: ExpenseCard, field: AccountField): boolean {
  if (field === 'category') return wordsOf(card) === wordsOf(other);
  const digits = digitsOf(card);
  return digits.length === 1 && digitsOf(other).join() === digits.join();
}

/** The other expenses of the same books that may be alike. */
function othersLike({ workspaceId, programId, id }: CardAddress, card: ExpenseCard) {
  const { companyId, vendor } = card.expenseCandidate;
  const mayBeAlike = or(
    sql`CASE WHEN json_valid(payload) THEN payload ->> '$.expenseCandidate.vendor' = ${vendor} END`,
    ...digitsOf(card).map((digits) => sql`payload LIKE ${`%${digits}%`}`),
  );
  return listRoomRecords(workspaceId, programId, mayBeAlike).flatMap(({ row, result }) =>
    row.id !== id && isExpenseCard(result) && result.expenseCandidate.companyId === companyId
      ? [{ id: row.id, card: result }]
      : [],
  );
}

/** The account that the owner has picked, named or approved with an entry. A reading's guess is not passed on. */
function ownersAccount(card: ExpenseCard, field: AccountField): Ref | undefined {
  const { expenseCandidate, values, missing } = card;
  const ref = refOf(card, field);
  const isCategory = (key: string, label = '') => expenseQuestionKind({ key, label }) === 'category';
  // An answer in words holds once a reading has made a category of it, which closes its question.
  const isAnswered =
    field === 'category' &&
    Object.keys(values).some((key) => isCategory(key)) &&
    !missing.some(({ key, label }) => isCategory(key, label));
  const isOwners =
    expenseCandidate.action?.state === 'confirmed' ||
    (ref && Object.values(values).includes(ref.name)) ||
    isAnswered;
  return (isOwners && ref) || undefined;
}

function withAccount(
  { workspaceId, programId }: CardAddress,
  card: ExpenseCard,
  field: AccountField,
  ref: Ref,
): ExpenseCard | undefined {
  const missing = expenseChoicesFor(workspaceId, programId, card, () => []);
  for (const { key, options = [] } of missing) {
    const option = options.find((it) => {
      const set = expenseRef(it);
      return set?.kind === 'qbo_account' && set.field === field && set.id === ref.id;
    });
    if (option) return applyExpensePicks({ ...card, missing }, { [key]: option.label });
  }
  // Books with a single category give no choices to pick from.
  const open = missing.find((it) => field === 'category' && !it.options && expenseQuestionKind(it) === field);
  if (!open) return undefined;
  const option = { value: ref.id, label: ref.name, ref: { kind: 'qbo_account', field, ...ref } } as const;
  const asked = missing.map((it) => (it === open ? { ...it, options: [option] } : it));
  return applyExpensePicks({ ...card, missing: asked }, { [open.key]: option.label });
}

/** After the owner's answer: answers the same questions on the cards that wait with it. */
export function shareAnswers(at: CardAddress, card: ExpenseCard): void {
  const told = FIELDS.flatMap((field) => {
    const ref = ownersAccount(card, field);
    return ref ? [{ field, ref }] : [];
  });
  if (told.length === 0) return;
  for (const { id, card: other } of othersLike(at, card)) {
    if (other.expenseCandidate.action || programCardIsLocked(other.status)) continue;
    const address = { ...at, id };
    try {
      let answered = other;
      for (const { field, ref } of told)
        if (!refOf(other, field) && isAlike(card, other, field))
          answered = withAccount(address, answered, field, ref) ?? answered;
      if (answered !== other) writeExpense(address, answered, {});
    } catch (err) {
      log.warn({ err, cardId: id }, 'What is known of a receipt could not be taken from another');
    }
  }
}

/** After a reading that left an account open: the card with what the owner has said of those alike. */
export function withKnownAnswers(at: CardAddress, card: ExpenseCard): ExpenseCard {
  const open = FIELDS.filter((field) => !refOf(card, field));
  if (open.length === 0) return card;
  const others = othersLike(at, card);
  return open.reduce((known, field) => {
    const ref = others
      .filter((other) => isAlike(card, other.card, field))
      .map((other) => ownersAccount(other.card, field))
      .find(Boolean);
    return (ref && withAccount(at, known, field, ref)) || known;
  }, card);
}
