/** Gives an expense's questions choices, each of which says what picking it sets. */
import { createLogger } from '#main/log/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { selectedRoomQuickBooksBinding } from '#main/rooms/requests/index.ts';
import type { ExpensePaymentType } from '#shared/expenses/index.ts';
import { MAX_QUESTION_CHOICES, type CardQuestion, type QuestionChoice } from '#shared/rooms/cardParts.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { accountsForChoices } from './accountCache.ts';
import {
  accountChoice,
  accountNamed,
  bestAccountByName,
  brandMatch,
  cardDigitsIn,
  paymentTypeOf,
  poolOf,
  withoutRepeatedLabels,
  type AccountField,
  type Accounts,
} from './accounts.ts';
import type { QuickBooksAccount } from './answers.ts';
import { dateLabel, datesInText, isoOf } from './dates.ts';

const log = createLogger('expense-choices');

interface ChoiceContext {
  accounts: Accounts;
  /** From a card's last digits to the account that an earlier expense was paid from. */
  rememberedSources?: ReadonlyMap<string, string>;
  /**
   * Outweighs the day taken from the card's mail.
   */
  receivedOn?: string;
}

/** Each kind with its keys and the words of its labels. The first that fits holds. */
const KINDS = [
  [
    'category',
    /^(?:category|gl_account|category_account|expense_category)$/,
    /\b(?:category|categories|gl account|chart of accounts)\b/,
  ],
  [
    'source',
    /^(?:(?:payment|source|card|bank)_account|paid_from)$/,
    /\b(?:(?:bank|card|credit.?card|payment|paying|source) account|account (?:that )?paid|paid (?:from|with)|which card)\b/,
  ],
  ['payment_type', /^payment_(?:type|method)$/, /\bpayment (?:type|method)\b/],
  [
    'date',
    /^(?:(?:transaction|charge|payment)_)?date$/,
    /\b(?:(?:which|what) date|date (?:should|to use|of the charge))\b/,
  ],
] as const;
/**
 * A "which" anywhere after the opening verb rules this out: "Is it known which trip this was?"
 * cannot be answered with yes or no.
 */
const YES_OR_NO = /^\s*(?:does|is|was|should|can|did|do|are)\b(?!.*\bwhich\b)/s;

const PAYMENT_TYPES: readonly [ExpensePaymentType, string][] = [
  ['CreditCard', 'Credit card'],
  ['Cash', 'Bank or debit'],
  ['Check', 'Check'],
];

const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join('\n');

export function expenseQuestionKind({ key, label }: Pick<CardQuestion, 'key' | 'label'>) {
  // A numbered key counts as its bare form, so `category_2` is tested as `category`.
  const [bareKey, asked] = [key.replace(/_\d+$/, ''), label.toLowerCase()];
  const kind = KINDS.find(([, keys, phrases]) => keys.test(bareKey) || phrases.test(asked))?.[0];
  return kind ?? (YES_OR_NO.test(asked) ? 'yes_no' : 'other');
}

/**
 * Leaves other work types and cards without questions as they are. `siblings` lets a caller that
 * already holds the room's cards spare a read of them; it should return the same array each time
 * to profit from the cache in `rememberedOf`.
 */
export function expenseChoicesFor(
  workspaceId: string,
  programId: string,
  card: RoomResult,
  siblings?: () => readonly RoomResult[],
): CardQuestion[] {
  if (card.workType !== 'expense_candidate' || card.missing.length === 0) return card.missing;
  // The other cards are needed only to tell what paid, so they are not even loaded when no
  // question asks for it.
  const asksWhatPaid = card.missing.some((question) => expenseQuestionKind(question) === 'source');
  const cards = () => siblings?.() ?? listRoomRecords(workspaceId, programId).map(({ result }) => result);
  return enrichExpenseQuestions(card, {
    accounts: accountsOfRoom(workspaceId, programId),
    ...(asksWhatPaid && { rememberedSources: rememberedOf(cards(), card.expenseCandidate?.companyId) }),
  });
}

type Remembered = ReturnType<typeof rememberedSourceAccounts>;
/**
 * Keyed by the array itself, so an entry goes when its list does. A list must not be changed after
 * its first use here, because the result would not follow.
 */
const rememberedIn = new WeakMap<readonly RoomResult[], Map<string | null | undefined, Remembered>>();

/** Of one company's books; worked out once for a list of cards. */
function rememberedOf(cards: readonly RoomResult[], companyId: string | null | undefined): Remembered {
  const known = rememberedIn.get(cards) ?? new Map<string | null | undefined, Remembered>();
  rememberedIn.set(cards, known);
  const remembered =
    known.get(companyId) ??
    rememberedSourceAccounts(cards.filter((card) => card.expenseCandidate?.companyId === companyId));
  known.set(companyId, remembered);
  return remembered;
}

/**
 * Ends in an empty list when the room has no binding or the lookup throws, so that questions about
 * dates, payment types and yes or no still get their choices.
 */
function accountsOfRoom(workspaceId: string, programId: string): Accounts {
  try {
    const binding = selectedRoomQuickBooksBinding(workspaceId, programId);
    if (!binding) return [];
    const accounts = accountsForChoices(workspaceId, binding.connectionId);
    // Still returns the empty list: the healer gives nothing back, so any accounts it brings can
    // only show in a later call.
    if (accounts.length === 0) healer?.(workspaceId, programId);
    return accounts;
  } catch (err) {
    log.warn({ err, programId }, 'expense choices: accounts unavailable');
    return [];
  }
}

type Healer = (workspaceId: string, programId: string) => void;
/**
 * One for the whole module; until it is set, a room without accounts is simply left alone.
 */
let healer: Healer | undefined;

/** Who looks after a room whose connection gives no accounts. Returns what takes that back. */
export function setRoomQuickBooksHealer(heal: Healer): () => void {
  healer = heal;
  return () => {
    healer = undefined;
  };
}

/**
 * Maps each card number's digits to the account that paid. The first card with given digits wins,
 * so the order of `cards` decides between two that disagree.
 */
export function rememberedSourceAccounts(cards: readonly RoomResult[]): Map<string, string> {
  const remembered = new Map<string, string>();
  for (const { title, finding, expenseCandidate: expense } of cards) {
    if (!expense?.sourceAccountRef) continue;
    for (const digits of cardDigitsIn(
      joined(title, finding, expense.sourceEvidence, expense.destinationAccount),
    )) {
      if (!remembered.has(digits)) remembered.set(digits, expense.sourceAccountRef.id);
    }
  }
  return remembered;
}

/**
 * Works question by question and keeps their order. Account questions come first, because options
 * they already have can still be tied to accounts; for the other kinds, existing options stand.
 */
export function enrichExpenseQuestions(card: RoomResult, context: ChoiceContext): CardQuestion[] {
  const { title, finding, source, gmail, expenseCandidate: expense } = card;
  const material = source.kind === 'provided' ? source.excerpt : gmail?.subject;
  const cardText = joined(title, finding, expense?.sourceEvidence, material);
  const mailDate = gmail?.date ?? '';
  // A day that `datesInText` can read in the mail's date is taken as written. Any other form goes
  // through `isoOf`, which gives the day in UTC.
  const receivedOn = context.receivedOn ?? datesInText(mailDate)[0] ?? isoOf(mailDate);

  // The title is tried alone and last, so that its words cannot blur a match on the hint, category
  // or label.
  const guessCategory = (hint: string, label: string, pool: Accounts) =>
    bestAccountByName(joined(hint, expense?.category, label), pool) ?? bestAccountByName(title, pool);

  function guessSource(hint: string, label: string, pool: Accounts) {
    const paidWith = expense?.destinationAccount;
    const digits = cardDigitsIn(joined(label, paidWith, cardText));
    const remembered = digits.map((four) => context.rememberedSources?.get(four)).find(Boolean);
    // From the strongest evidence to the weakest: an account remembered for these digits, a name
    // containing them, a match on words, then the card's brand. A remembered account that is not
    // in the pool falls through to the next step.
    return (
      pool.find(({ Id }) => Id === remembered) ??
      pool.find(({ Name }) => digits.some((four) => Name.includes(four))) ??
      bestAccountByName(joined(hint, paidWith, label), pool) ??
      brandMatch(joined(hint, label, paidWith, cardText), pool)
    );
  }

  return card.missing.map((question) => {
    const { key, label, options, suggested } = question;
    const kind = expenseQuestionKind(question);
    if (kind === 'category' || kind === 'source') {
      const pool = poolOf(context.accounts, kind);
      const tied = options && withAccountRefs(question, kind, pool);
      // With fewer than two accounts there is nothing to choose between, so the question keeps
      // what it had.
      if (tied || pool.length < 2) return tied ?? question;
      // The old options could not be tied to accounts, but the suggested one, or else the first,
      // still hints at what was meant.
      const hint = (options?.find(({ value }) => value === suggested) ?? options?.[0])?.label ?? '';
      const guess = (kind === 'category' ? guessCategory : guessSource)(hint, label, pool);
      // Only key and label go on, which drops the old options and the suggestion that belonged to
      // them.
      return withChoices({ key, label }, pool, guess, kind);
    }
    if (options) return question;
    switch (kind) {
      case 'date':
        return withDates(question, datesInText(joined(label, cardText)), receivedOn);
      case 'payment_type': {
        // A known source account decides the payment type before the type noted on the expense
        // does.
        const account = context.accounts.find(({ Id }) => Id === expense?.sourceAccountRef?.id);
        return withPaymentTypes(question, account ? paymentTypeOf(account) : expense?.paymentType);
      }
      case 'yes_no':
        return { ...question, options: ['Yes', 'No'].map((it) => ({ value: it.toLowerCase(), label: it })) };
      case 'other':
        return question;
    }
  });
}

function withChoices(
  question: CardQuestion,
  pool: Accounts,
  guess: QuickBooksAccount | undefined,
  field: AccountField,
): CardQuestion {
  // The guess goes in front and its second appearance is dropped as a repeated label: Rent, Rent,
  // Travel:Meals with the guess Travel:Meals becomes Travel:Meals, Rent. Cutting to the maximum
  // comes afterwards, so the guess is not cut off.
  const choices = (guess ? [guess, ...pool] : pool).map((account) => accountChoice(account, field));
  const options = withoutRepeatedLabels(choices).slice(0, MAX_QUESTION_CHOICES);
  return options.length < 2 ? question : { ...question, options, ...(guess && { suggested: guess.Id }) };
}

/** Undefined when fewer than two of the question's choices name an account. */
function withAccountRefs(
  question: CardQuestion,
  field: AccountField,
  pool: Accounts,
): CardQuestion | undefined {
  // The suggestion and its reason are taken out here and put back below only if the suggested
  // option survives.
  const { options: given = [], suggested, why, ...rest } = question;
  if (pool.length === 0 || given.every(({ ref }) => ref)) return question;
  const options = given.flatMap((option): QuestionChoice[] => {
    if (option.ref) return [option];
    const account = accountNamed(option.label, pool);
    // The option is spread last, so its own value and label win over the account's. The value has
    // to stay, as `suggested` is compared with it.
    return account ? [{ ...accountChoice(account, field), ...option }] : [];
  });
  if (options.length < 2) return undefined;
  return { ...rest, options, ...(options.some(({ value }) => value === suggested) && { suggested, why }) };
}

function withDates(question: CardQuestion, named: string[], receivedOn: string | undefined): CardQuestion {
  // ISO days compare correctly as text. With 2026-03-05 received, 2026-03-01 stays and 2026-03-09
  // is dropped as later; the received day itself is not added twice.
  const dates = receivedOn ? [receivedOn, ...named.filter((date) => date < receivedOn)] : named;
  if (dates.length < 2) return question;
  const options = dates
    .toSorted()
    .toReversed()
    .slice(0, MAX_QUESTION_CHOICES)
    .map((value): QuestionChoice => ({
      value,
      label: dateLabel(value),
      ref: { kind: 'expense_field', field: 'transactionDate', value },
    }));
  // The newest day is suggested, which is the day of receipt whenever that is known.
  return { ...question, options, suggested: options[0]?.value };
}

const withPaymentTypes = (question: CardQuestion, suggested?: ExpensePaymentType | null): CardQuestion => ({
  ...question,
  options: PAYMENT_TYPES.map(([value, label]) => ({
    value,
    label,
    ref: { kind: 'expense_field', field: 'paymentType', value },
  })),
  ...(suggested && { suggested }),
});
