/** The chart of accounts as choices: what can pay, what can be booked to, and which account a text means. */
import type { ExpensePaymentType } from '#shared/expenses/index.ts';
import type { QuestionChoice } from '#shared/rooms/cardParts.ts';
import type { QuickBooksAccount } from './answers.ts';

export type Accounts = readonly QuickBooksAccount[];
export type AccountField = 'source' | 'category';

const MAX_LABEL = 120;
/**
 * An account outside these types can still be booked to if its classification is Expense.
 */
const CATEGORY_TYPES = new Set(['Expense', 'Other Expense', 'Cost of Goods Sold']);
const BRANDS = ['visa', 'mastercard', 'amex', 'american express', 'discover', 'checking', 'savings'];
/** In nearly every question and many names, so they tell no account from another. */
const FILLERS = new Set(
  'the and for from with this that which what was of to or on in is it an account card expense expenses inc llc ltd co'.split(
    ' ',
  ),
);
/**
 * Four digits count only after a word or mark that points to a card: "Visa 1234", "ending in 1234"
 * and "xx1234" all give 1234. The look-ahead refuses digits that run on, so the amount in "card
 * 1234.56", the date in "card 2024/05" and the longer number in "card 12345" give nothing.
 */
const CARD_DIGITS =
  /(?:ending(?: in| with)?|ends (?:in|with)|last (?:four|4)(?: digits)?|[*x•]{2,}|visa|mastercard|amex|discover|card)[\s:#(*•-]*(\d{4})(?![\d.,/-]?\d)/gi;

/**
 * Takes the type with or without its space.
 */
const isCreditCard = ({ AccountType }: QuickBooksAccount): boolean => /^Credit ?Card$/.test(AccountType);

export const paymentAccountsOf = (accounts: Accounts): Accounts =>
  accounts.filter((account) => isCreditCard(account) || account.AccountType === 'Bank');

export const categoryAccountsOf = (accounts: Accounts): Accounts =>
  accounts.filter(
    ({ AccountType, Classification }) => CATEGORY_TYPES.has(AccountType) || Classification === 'Expense',
  );

export const poolOf = (accounts: Accounts, field: AccountField): Accounts =>
  field === 'source' ? paymentAccountsOf(accounts) : categoryAccountsOf(accounts);

/**
 * Whatever is no credit card pays as Cash, which among the payment accounts means a bank account.
 */
export const paymentTypeOf = (account: QuickBooksAccount): ExpensePaymentType =>
  isCreditCard(account) ? 'CreditCard' : 'Cash';

/**
 * The label may be cut, so the id and the full name travel in `ref`. Only a source account says
 * how it pays.
 */
export const accountChoice = (account: QuickBooksAccount, field: AccountField): QuestionChoice => ({
  value: account.Id,
  label: account.Name.slice(0, MAX_LABEL),
  ref: {
    kind: 'qbo_account',
    field,
    id: account.Id,
    name: account.Name,
    ...(field === 'source' && { paymentType: paymentTypeOf(account) }),
  },
});

/** A pick travels as its label, so a label is offered once. */
export const withoutRepeatedLabels = (choices: readonly QuestionChoice[]): QuestionChoice[] => {
  const seen = new Set<string>();
  // add() returns the set, which is truthy, so the first choice with a label stays and later ones
  // go.
  return choices.filter(({ label }) => !seen.has(label) && seen.add(label));
};

/**
 * "O'Brien Paper Co" gives "brien" and "paper": a single letter is too short, and "co" is a
 * filler. Text without words gives an empty set.
 */
export const words = (text: string): Set<string> =>
  new Set(text.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu)).difference(FILLERS);

/**
 * The account that shares the most words with the text wins, and the first in the pool on a tie.
 * Without a shared word there is no match, and the 0 in Math.max() covers an empty pool.
 */
export function bestAccountByName(text: string, pool: Accounts): QuickBooksAccount | undefined {
  const given = words(text);
  const scores = pool.map(({ Name }) => words(Name).intersection(given).size);
  const best = Math.max(0, ...scores);
  return best > 0 ? pool[scores.indexOf(best)] : undefined;
}

/**
 * A brand decides only if exactly one account bears it. For "visa checking", two Visa accounts and
 * one checking account give the checking account, as the first brand leaves a choice open.
 */
export function brandMatch(text: string, pool: Accounts): QuickBooksAccount | undefined {
  return BRANDS.filter((brand) => text.toLowerCase().includes(brand))
    .map((brand) => pool.filter(({ Name }) => Name.toLowerCase().includes(brand)))
    .find((fitting) => fitting.length === 1)?.[0];
}

/** By its whole name, or the last part of a sub-account's. A near miss would book what the owner did not pick. */
export function accountNamed(label: string, pool: Accounts): QuickBooksAccount | undefined {
  const isNamed = (name = '') => name.trim().toLowerCase() === label.trim().toLowerCase();
  const exact = pool.filter(({ Name }) => isNamed(Name));
  // "Meals" finds "Travel:Meals", but only when no account is called just "Meals". Two that fit
  // equally give none.
  const fitting = exact.length > 0 ? exact : pool.filter(({ Name }) => isNamed(Name.split(':').at(-1)));
  return fitting.length === 1 ? fitting[0] : undefined;
}

export const cardDigitsIn = (text: string): string[] => [
  ...new Set([...text.matchAll(CARD_DIGITS)].flatMap(([, digits]) => digits ?? [])),
];
