/*
 * Checks the pure steps between a QuickBooks answer and a card's question, with no server behind
 * them. Answers are built as text blocks and read back as purchases or accounts, dates are taken
 * from free text, and made-up accounts are turned into the choices of a question. Many rows pin
 * down when a reader must admit that it does not know.
 */
import { expect, it } from 'vitest';
import { expenseCardOf } from '#shared/expenses/expense.fixture.ts';
import type { CardQuestion } from '#shared/rooms/cardParts.ts';
import { accountRecord, foundRecords, readPurchaseCreate, type Dispatched } from './answers.ts';
import { datesInText } from './dates.ts';
import { enrichExpenseQuestions, rememberedSourceAccounts } from './questionChoices.ts';

const blocks = (...parts: unknown[]) =>
  parts.map((part) => ({ type: 'text', text: typeof part === 'string' ? part : JSON.stringify(part) }));
const answered = (part: unknown, isError = false): Dispatched => ({
  ok: true,
  result: blocks(part),
  isError,
});

// Only a rejection of the arguments that opens the text counts as not sent. The same words later
// in the text, or in a thrown error, leave the outcome unknown, since the purchase may exist. A
// success with another reference, `tvr-2` for `tvr-1`, is unknown too.
it.each<[Dispatched, string]>([
  [answered({ Purchase: { Id: 145, DocNumber: 'tvr-1' } }), 'created'],
  [answered({ Id: '145' }), 'created'],
  [answered({ Purchase: { Id: '145', DocNumber: 'tvr-2' } }), 'unknown'],
  [answered({ Purchase: { Id: '145' } }, true), 'unknown'],
  [answered('Done'), 'unknown'],
  [answered('Error creating purchase: HTTP 400, Invalid input: TxnDate', true), 'unknown'],
  [answered('Invalid input: params.purchase.TxnDate', true), 'not_sent'],
  [{ ok: false, error: new TypeError('Invalid input: fetch failed') }, 'unknown'],
])('reads the answer %j to a purchase as %s', (dispatched, kind) => {
  expect(readPurchaseCreate(dispatched, 'tvr-1', false).kind).toBe(kind);
});

const cash = { Id: 1, Name: 'Cash', AccountType: 'Bank' };

// Zero and undefined differ: an empty response means no accounts, while undefined means that the
// answer could not be relied on. Announcing 2 accounts and giving 1, or one row without a type,
// spoils the whole list.
it.each([
  [[{ QueryResponse: { Account: cash } }], 1],
  [[{ QueryResponse: {} }], 0],
  [['Found 2 accounts:', [cash, cash]], 2],
  [['Found 2 accounts:', cash], undefined],
  [[{ QueryResponse: { Account: [cash, { Id: 2, Name: 'No type' }] } }], undefined],
  [[{ QueryResponse: null }], undefined],
])('reads %j as %s accounts', (parts, count) => {
  expect(foundRecords(blocks(...parts), 'account', accountRecord)?.length).toBe(count);
});

// The year at the end serves both days of a range, numeric dates are read month first, and a day
// written in two ways is found once.
it.each([
  ['Stay: Jan. 30 – Feb 2, 2026', ['2026-01-30', '2026-02-02']],
  ['3/4/2026, that is 2026-03-04', ['2026-03-04']],
  ['2026-02-30, Sept 31 2026, 13/1/2026', []],
])('finds the dates in "%s"', (text, dates) => {
  expect(datesInText(text)).toEqual(dates);
});

/**
 * The id is the place in this list, so '1' is Visa Gold and '5' is Travel:Meals. The two Rent
 * accounts share a label, and the two card accounts spell their type differently.
 */
const accounts = [
  ['Checking', 'Bank'],
  ['Visa Gold', 'Credit Card'],
  ['Visa 9876', 'CreditCard'],
  ['Rent', 'Expense'],
  ['Rent', 'Expense'],
  ['Travel:Meals', 'Expense'],
].map(([Name = '', AccountType = ''], place) => ({
  Id: `${place}`,
  Name,
  AccountType,
  Classification: null,
}));
const offering = (...labels: string[]) => labels.map((label) => ({ value: label, label }));

it.each<[Partial<CardQuestion>, string, string[] | undefined, string?]>([
  [{ key: 'category_2' }, 'Team meals', ['Travel:Meals', 'Rent'], '5'],
  [{ label: 'Which card paid?' }, 'Card ending in 4242', ['Visa Gold', 'Checking', 'Visa 9876'], '1'],
  [{ key: 'paid_from' }, 'Paid with xxxx9876', ['Visa 9876', 'Checking', 'Visa Gold'], '2'],
  [{ key: 'paid_from' }, 'Paid by Visa', ['Checking', 'Visa Gold', 'Visa 9876']],
  [
    { key: 'paid_from', options: offering('Amex', 'checking', 'Visa Gold'), suggested: 'Amex' },
    '',
    ['checking', 'Visa Gold'],
  ],
  [{ key: 'date' }, 'Ordered 3/1/2026, due 3/9/2026', ['Mar 5, 2026', 'Mar 1, 2026'], '2026-03-05'],
  [{ key: 'payment_type' }, '', ['Credit card', 'Bank or debit', 'Check'], 'CreditCard'],
  [{ label: 'Is this for the business?' }, '', ['Yes', 'No']],
  [{ label: 'Is it known which trip this was?' }, '', undefined],
])('offers choices for %j on "%s"', (question, title, labels, suggested) => {
  // Teaches the digits 4242 to mean account '1', which the second row relies on, as no account
  // name contains them.
  const earlier = expenseCardOf(
    { title: 'Visa ****4242' },
    { sourceAccountRef: { id: '1', name: 'Visa Gold' } },
  );
  // The neutral key and label fit no kind, so each row is classified only by the field that it
  // overrides.
  const [enriched] = enrichExpenseQuestions(
    expenseCardOf({ title, missing: [{ key: 'detail', label: 'Please say', ...question }] }),
    { accounts, receivedOn: '2026-03-05', rememberedSources: rememberedSourceAccounts([earlier]) },
  );
  expect([enriched?.options?.map(({ label }) => label), enriched?.suggested]).toEqual([labels, suggested]);
});
