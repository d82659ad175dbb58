/** From the model's answer to the card's content. Only what QuickBooks has listed becomes a reference. */
import {
  bookedAmount,
  EMAIL_INTAKE_PLACEHOLDER_VENDOR,
  expenseReadingSchema,
  isCurrencyCode,
  MAX_SOURCE_EVIDENCE,
  moneyLabel,
  type ExpenseCandidate,
} from '#shared/expenses/index.ts';
import { MAX_QUESTION_CHOICES, type CardQuestion } from '#shared/rooms/cardParts.ts';
import { MAX_CARD_FINDING, MAX_CARD_TITLE } from '#shared/rooms/roomResult.ts';
import {
  accountChoice,
  paymentTypeOf,
  poolOf,
  withoutRepeatedLabels,
  type AccountField,
  type Accounts,
} from '../books/accounts.ts';
import { hasAnswer, WAITING_NOTES } from '../posting/closeUnposted.ts';
import { MAX_QUESTION_LENGTH, receiptOf, type Lists, type Proposal, type ResolverInput } from './prompt.ts';

type Asked = Proposal['questions'][number];
type Reading = ReturnType<typeof expenseReadingSchema.parse>;

/**
 * The card's new content. The status inside the candidate follows from the questions: with one or
 * more in the list it is missing_info, with none it is ready_for_review.
 */
export interface CheckedProposal {
  title: string;
  finding: string;
  missing: CardQuestion[];
  expenseCandidate: Reading;
  /** The owner has said that none of it was for the business. */
  isPrivate: boolean;
}

const MAX_MODEL_QUESTIONS = 3;
const MAX_NAMED_ACCOUNTS = 3;
const MAX_VENDOR_NAME = 100;
/**
 * Cuts the model's choices, and also an account's name before it is looked up among the saved
 * values, so a change here touches both.
 */
const MAX_CHOICE = 120;
const MAX_KEY = 60;

/** Asked when the model has left the field empty without asking. */
const REQUIRED: readonly [keyof Reading, Asked['kind'], string][] = [
  ['amount', 'amount', 'What was the total amount paid?'],
  ['transactionDate', 'date', 'What date was this charged?'],
  ['sourceAccountRef', 'payment_account', 'Which card or account paid for this?'],
  ['categoryAccountRef', 'category', 'Which category does this belong to?'],
];

/**
 * Turns account ids into choices for a question. Repeated ids count once and ids outside the pool
 * are dropped. Null means that fewer than two choices are left, and the caller then makes the
 * question an open one.
 */
export function accountChoices(ids: readonly string[], pool: Accounts, field: AccountField) {
  const named = [...new Set(ids)]
    .flatMap((id) => pool.find(({ Id }) => Id === id) ?? [])
    .slice(0, MAX_NAMED_ACCOUNTS);
  // One likely account alone is no choice, so a pool that is small enough is offered whole, with
  // the likely one in front. With ids 7, 7 and 99 and a pool of 7, 8 and 9 that fits, the named
  // part is just 7, and 8 and 9 follow it. A pool that is too large adds nothing.
  const offered = named.length < 2 && pool.length <= MAX_QUESTION_CHOICES ? [...named, ...pool] : named;
  const options = withoutRepeatedLabels(offered.map((account) => accountChoice(account, field)));
  if (options.length < 2) return null;
  return { options: options.slice(0, MAX_QUESTION_CHOICES), ...(named[0] && { suggested: named[0].Id }) };
}

export function checkProposal(proposal: Proposal, inputs: ResolverInput & Lists): CheckedProposal {
  const { card, vendors, correction } = inputs;
  const before = card.expenseCandidate;
  // What the room's agent has entered may come from the owner's own words, which the receipt does not hold.
  const isTold = !card.lastResolution && before?.vendor !== EMAIL_INTAKE_PLACEHOLDER_VENDOR;
  // Fallback for fields the model left null, used on a first reading only. Once a resolution is
  // recorded, an old vendor, date or amount is not carried over this way. Currency is the
  // exception: it falls back on the card's entry each time.
  const told = isTold ? before : undefined;
  const accountOf = (
    field: AccountField,
    proposed: string | null,
    held: ExpenseCandidate['vendorRef'] = null,
  ) => {
    // What the owner has picked changes only by the owner's correction.
    const isPicked = held && Object.values(card.values).includes(held.name.slice(0, MAX_CHOICE));
    // Say the owner picked Visa and the model proposes Checking. Without a correction Visa stays,
    // with one Checking wins, and with a correction but no proposed account Visa stays again.
    const id = isPicked && !(correction && proposed) ? held.id : proposed;
    // The search in the field's own pool drops an id that the model made up, and also a held
    // account that is no longer listed. The field is then empty and gets asked for.
    return poolOf(inputs.accounts, field).find(({ Id }) => Id === id);
  };
  const source = accountOf(
    'source',
    proposal.paymentAccountId ?? told?.sourceAccountRef?.id ?? null,
    before?.sourceAccountRef,
  );
  const category = accountOf(
    'category',
    proposal.categoryAccountId ?? told?.categoryAccountRef?.id ?? null,
    before?.categoryAccountRef,
  );
  const name = (proposal.vendor ?? told?.vendor)?.replace(/\s+/g, ' ').slice(0, MAX_VENDOR_NAME);
  // The id goes first, then the exact name without regard to case. The whole vendor list is
  // searched, not just the candidates the prompt showed. A name that matches nothing is kept as
  // text without a reference.
  const vendor =
    vendors.find(({ Id }) => Id === proposal.vendorId) ??
    vendors.find(({ DisplayName }) => DisplayName.toLowerCase() === name?.toLowerCase());
  // QuickBooks refuses a payment type that does not go with the account.
  const usual = source && paymentTypeOf(source);
  // The account decides. The model's word counts only for Check on an account that would otherwise
  // be Cash; Check on a credit card account is overruled.
  const paymentType = usual === 'Cash' && proposal.paymentType === 'Check' ? 'Check' : usual;
  // Evidence that was stored once is kept by later readings. An empty string also moves on to the
  // next source.
  const evidence = before?.sourceEvidence || receiptOf(card) || EMAIL_INTAKE_PLACEHOLDER_VENDOR;

  // An entered amount of zero or less counts as not known, so the question for it is asked.
  const amount = proposal.amount ?? (told?.amount && told.amount > 0 ? told.amount : null);
  // The status here is provisional, because the questions are worked out from this reading. The
  // returned candidate replaces it.
  const reading = expenseReadingSchema.parse({
    vendor: vendor?.DisplayName ?? name ?? EMAIL_INTAKE_PLACEHOLDER_VENDOR,
    vendorRef: vendor && { id: vendor.Id, name: vendor.DisplayName },
    amount: amount && bookedAmount(amount),
    currency: proposal.currency ?? before?.currency,
    transactionDate: proposal.date ?? told?.transactionDate,
    paymentType: paymentType ?? proposal.paymentType,
    category: category?.Name,
    categoryAccountRef: category && { id: category.Id, name: category.Name },
    destinationAccount: source?.Name,
    sourceAccountRef: source && { id: source.Id, name: source.Name },
    sourceEvidence: evidence.slice(0, MAX_SOURCE_EVIDENCE),
    status: 'missing_info',
  });
  const missing = questionsOf(proposal, reading, inputs);
  const paid = reading.amount === null ? '' : `, ${moneyLabel(reading.amount, reading.currency)}`;
  const isRead = reading.vendor !== EMAIL_INTAKE_PLACEHOLDER_VENDOR;
  const usualNote = missing.length > 0 ? WAITING_NOTES.open : WAITING_NOTES.ready;
  // A receipt must not say so itself, and vanish.
  const isAnswered = Boolean(correction) || hasAnswer(card);
  return {
    isPrivate: proposal.isPrivate && isAnswered,
    title: isRead ? `Expense: ${reading.vendor}${paid}`.slice(0, MAX_CARD_TITLE) : card.title,
    finding: (proposal.note ?? usualNote).slice(0, MAX_CARD_FINDING),
    missing,
    expenseCandidate: { ...reading, status: missing.length > 0 ? 'missing_info' : 'ready_for_review' },
  };
}

function questionsOf(proposal: Proposal, reading: Reading, { card, accounts }: ResolverInput & Lists) {
  // The slice is a copy, so the questions added below leave the proposal as it was, and they may
  // bring the total above the model's limit.
  const asked = proposal.questions.slice(0, MAX_MODEL_QUESTIONS);
  // What it was for comes first: a private purchase needs no category, and the next reading may know it by the answer.
  const asksWhatFor = asked.some(({ kind }) => kind === 'other');
  for (const [field, kind, text] of REQUIRED) {
    if (kind === 'category' && asksWhatFor) continue;
    if (reading[field] === null && !asked.some((it) => it.kind === kind))
      asked.push({ kind, text, choices: [] });
  }
  // Undefined while no account is known; the comparison of currencies below is then skipped.
  const payer = accounts.find(({ Id }) => Id === reading.sourceAccountRef?.id);
  if (!isCurrencyCode(reading.currency))
    asked.push({ kind: 'other', text: 'Which currency was this paid in?', choices: [] });
  else if (payer?.Currency && payer.Currency !== reading.currency && reading.amount !== null) {
    // Only the statement knows the rate and the fee.
    const text = `How much did ${payer.Name} charge in ${payer.Currency} for these ${moneyLabel(reading.amount, reading.currency)}?`;
    asked.push({ kind: 'amount', text, choices: [] });
  }

  // Under the key of a saved answer a new question would count as answered.
  const taken = new Set(Object.keys(card.values));
  // Gives a key that neither a saved answer nor an earlier question of this round holds. With
  // amount taken the next is amount_2, then amount_3. The kind other takes its key from the
  // wording, and falls back on the kind when the text has no plain letters or digits.
  function freeKey({ kind, text }: Asked): string {
    const slug = text
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('_')
      .slice(0, MAX_KEY);
    const stem = kind === 'other' ? (slug ?? kind) : kind;
    let key = stem;
    for (let count = 2; taken.has(key); count++) key = `${stem}_${count}`;
    taken.add(key);
    return key;
  }

  // Account questions take their choices from the account lists and ignore the texts the model
  // wrote. An account already chosen goes first and so becomes the suggestion.
  function choicesOf({ kind, choices }: Asked): Partial<CardQuestion> | null {
    const among = (field: AccountField, chosen: Reading['vendorRef'], likely: string[]) =>
      accountChoices(chosen ? [chosen.id, ...likely] : likely, poolOf(accounts, field), field);
    if (kind === 'payment_account')
      return among('source', reading.sourceAccountRef, proposal.paymentAccountChoices);
    if (kind === 'category') return among('category', reading.categoryAccountRef, proposal.categoryChoices);
    // Cut before the repeats are removed, since two long choices may become the same label.
    const labels = [...new Set(choices.map((choice) => choice.slice(0, MAX_CHOICE)))];
    const options = labels.slice(0, MAX_QUESTION_CHOICES).map((label) => ({ value: label, label }));
    return options.length < 2 ? null : { options, suggested: options[0]?.value };
  }

  return asked.map((question): CardQuestion => ({
    key: freeKey(question),
    label: question.text.slice(0, MAX_QUESTION_LENGTH),
    // Marked, so that no room is asked to ask again with choices.
    ...(choicesOf(question) ?? { open: true }),
  }));
}
