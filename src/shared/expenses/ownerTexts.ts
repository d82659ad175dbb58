/*
 * Turns an expense candidate, its action or an error text into the messages for each step:
 * questions, the confirmation before posting, and the outcome after it. The functions only build
 * strings and send nothing. Messages of several paragraphs go through one helper that drops empty
 * parts, so optional sentences are passed as false or null. The entry lines and reference lookup
 * are shared, which keeps their wording the same across messages.
 */
import { isRecord } from '../isRecord.ts';
import type { CardQuestion } from '../rooms/cardParts.ts';
import type { ExpenseAction, ExpenseCandidate } from './expenseCandidate.ts';
import { moneyLabel } from './money.ts';

/** What the accounting room writes to the owner about an expense, as plain text. */

export type QuickBooksEnvironment = 'sandbox' | 'production';

const HOW_TO_RECONNECT =
  'Open Tavrin, go to Settings, then Connections, and reconnect QuickBooks. Then reply "retry".';

const paragraphs = (...parts: (string | false | null)[]) => parts.filter(Boolean).join('\n\n');

/**
 * Judges by the wording of the error, in any letter case. A match makes renderFailed ask for a
 * reconnect instead of quoting the error.
 */
export const needsReconnect = (error: string | null | undefined): boolean =>
  /reconnect|re-?authori[sz]|re-?authenticat|sign in again|invalid_grant|invalid token|token (?:has |is )?(?:expired|revoked)|AuthenticationFailed|unauthori[sz]ed/i.test(
    error ?? '',
  );

/** The reference that QuickBooks returned, else the one that was sent. */
export function docNumberOf({ providerReference, payload: { purchase } }: ExpenseAction): string | null {
  const sent = isRecord(purchase) && typeof purchase.DocNumber === 'string' ? purchase.DocNumber : null;
  // An empty returned reference also falls back to the sent one, which ?? would not do.
  return providerReference?.docNumber || sent;
}

export function quickBooksExpenseUrl(
  purchaseId: string | null | undefined,
  environment: QuickBooksEnvironment,
): string | null {
  // Without a purchase id there is no page to open, and renderLogged then leaves out the link
  // paragraph.
  if (!purchaseId) return null;
  const host = environment === 'sandbox' ? 'app.sandbox.qbo.intuit.com' : 'app.qbo.intuit.com';
  return `https://${host}/app/expense?txnId=${encodeURIComponent(purchaseId)}`;
}

/**
 * With options A, B and C and the value of B suggested, the line reads "Label (A, B or C; best
 * guess: B)". Fewer than two options offer no choice, so the label stands alone.
 */
export function questionLine({ label, options = [], suggested }: CardQuestion): string {
  if (options.length < 2) return label;
  const labels = options.map((option) => option.label);
  const guess = options.find(({ value }) => value === suggested);
  const choices = `${labels.slice(0, -1).join(', ')} or ${labels.at(-1)}`;
  return `${label} (${choices}${guess ? `; best guess: ${guess.label}` : ''})`;
}

export function entryLines(
  candidate: ExpenseCandidate,
  docNumber?: string | null,
  newVendor?: string | null,
): string {
  const { paymentType } = candidate;
  // A linked vendor wins over a new one. With neither, the name that was read is shown with a note
  // that the entry has no payee, so the owner knows before posting.
  const vendor =
    candidate.vendorRef?.name ??
    (newVendor
      ? `${newVendor} (new: posting this adds it to QuickBooks as a vendor)`
      : `${candidate.vendor} (no QuickBooks vendor; the entry posts without a payee)`);
  // Lower-casing alone would give "creditcard", so this type is spelled out.
  const paidBy = paymentType === 'CreditCard' ? 'credit card' : paymentType?.toLowerCase();
  const paidFrom = candidate.sourceAccountRef?.name ?? candidate.destinationAccount ?? 'not set';
  return (
    [
      `- Vendor: ${vendor}`,
      `- Amount: ${moneyLabel(candidate.amount, candidate.currency)}`,
      `- Date: ${candidate.transactionDate ?? 'not read'}`,
      `- Category: ${candidate.categoryAccountRef?.name ?? candidate.category ?? 'not set'}`,
      `- Paid from: ${paidFrom}${paidBy ? ` (${paidBy})` : ''}`,
      ...(docNumber ? [`- Reference: ${docNumber}`] : []),
    ]
      // A name read from a receipt must not bring an "Amount" line of its own.
      .map((line) => line.replace(/\s+/g, ' '))
      .join('\n')
  );
}

/** `code`: the approval code, where the amount or the currency calls for one. */
export function renderConfirmation(
  candidate: ExpenseCandidate,
  docNumber: string | null,
  code: string | null,
  capCents: number,
  fromPhoto = false,
  newVendor: string | null = null,
): string {
  // Used only when there is a code. In USD the cap is taken as the cause: capCents of 50000 gives
  // "over your $500.00 cap". Any other currency is itself the cause, as in "in EUR".
  const reason =
    candidate.currency === 'USD'
      ? `over your ${moneyLabel(capCents / 100, 'USD')} cap`
      : `in ${candidate.currency}`;
  return paragraphs(
    "Here's the expense I'm ready to log in QuickBooks:",
    entryLines(candidate, docNumber, newVendor),
    fromPhoto && 'I read this from your photo, so check the amount and date before you post.',
    code
      ? `This one is ${reason}, so reply "post ${code}" to log it, or tell me what to change.`
      : 'Reply "post" to log it, or tell me what to change.',
  );
}

/**
 * A single question is numbered too; only the sentences around the list change.
 */
export function renderQuestions(questions: readonly string[]): string {
  const several = questions.length > 1;
  return paragraphs(
    several ? 'I need a few details before I can log this:' : 'I need one detail before I can log this:',
    questions.map((question, index) => `${index + 1}. ${question}`).join('\n'),
    several
      ? 'Reply with your answers, one per line. Reply "skip" if this isn\'t an expense.'
      : 'Reply with your answer. Reply "skip" if this isn\'t an expense.',
  );
}

export function renderLogged(
  candidate: ExpenseCandidate,
  action: ExpenseAction,
  environment: QuickBooksEnvironment,
): string {
  const vendor = candidate.vendorRef?.name ?? candidate.vendor;
  const money = moneyLabel(candidate.amount, candidate.currency);
  const purchaseId = action.providerReference?.purchaseId;
  const reference = docNumberOf(action);
  // With purchase id 145 and reference tvr-9 this gives " Purchase 145, reference tvr-9."; without
  // the id, " Reference tvr-9.". The leading space joins it to the sentence before, and with
  // neither value nothing is added.
  const record = purchaseId
    ? ` Purchase ${purchaseId}${reference ? `, reference ${reference}` : ''}.`
    : reference && ` Reference ${reference}.`;
  const link = quickBooksExpenseUrl(purchaseId, environment);
  const company = action.destinationCompanyLabel ? ` (${action.destinationCompanyLabel})` : '';
  return paragraphs(
    `Logged in QuickBooks: ${vendor}, ${money} on ${candidate.transactionDate ?? 'the receipt date'}.${record ?? ''}`,
    link && `Open it in QuickBooks${company}: ${link}`,
  );
}

/**
 * The purchase may already be saved, so the owner is asked to reply "check" rather than "retry":
 * sending it again could log the expense twice.
 */
export function renderOutcomeUnknown(action: ExpenseAction): string {
  const reference = docNumberOf(action);
  const where = reference ? `Look for reference ${reference} in QuickBooks` : 'Please check QuickBooks';
  return `I sent this expense to QuickBooks but couldn't confirm it was saved. ${where}, then reply "check" and I'll look again. I won't send it a second time on my own.`;
}

export const renderNeedsConnection = (tries = 1): string =>
  paragraphs(
    tries > 1
      ? `QuickBooks still needs to be reconnected: I've tried ${tries} times and it still can't sign in.`
      : 'QuickBooks needs to be reconnected before I can finish this one.',
    HOW_TO_RECONNECT,
  );

export function renderFailed(error: string | null | undefined): string {
  // Tested before the error is quoted, because a plain retry would fail again until QuickBooks is
  // reconnected.
  if (needsReconnect(error)) {
    return paragraphs('This expense was not posted. QuickBooks needs to be reconnected.', HOW_TO_RECONNECT);
  }
  // The sentence below adds its own full stop, so "Account closed. " becomes "Account closed". An
  // error of nothing but dots and spaces leaves no reason and gets the general sentence.
  const reason = error?.replace(/[.\s]+$/, '');
  return paragraphs(
    reason ? `This expense was not posted: ${reason}.` : 'This expense was not posted.',
    'Reply "retry" to try again, or tell me what to change.',
  );
}
