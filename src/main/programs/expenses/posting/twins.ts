/** One receipt may reach a room on several cards. Before an import is prepared, all but one give way. */
import { and, eq, isNull, or, sql, type SQL } from 'drizzle-orm';
import { emailChannelMessages as messages, getDb } from '#main/db/index.ts';
import { getEmailChannel } from '#main/email/index.ts';
import { expenseAttemptOpen, listRoomRecords } from '#main/rooms/cards/index.ts';
import {
  EMAIL_INTAKE_PLACEHOLDER_VENDOR,
  MAY_BE_IN_QUICKBOOKS,
  mayBePosted,
  moneyLabel,
  isSameCharge,
  isSameReceipt,
  isUnreviewedDuplicate,
  receiptMatch,
  receiptNumbers,
  type ReceiptFacts,
} from '#shared/expenses/index.ts';
import { cardIsClosed, type RoomResult } from '#shared/rooms/index.ts';
import { closeUnposted, hasAnswer, withoutImport } from './closeUnposted.ts';
import { isExpenseCard, writeExpense, type ExpenseCard } from './expenseCard.ts';

const MAX_BODY_CHARS = 6000;
const MAX_SEARCHED_NUMBERS = 10;
const MAX_DESCRIPTION = 200;

interface StoredExpense {
  id: string;
  result: ExpenseCard;
}
type Forwarded = ReadonlySet<string | null>;

function receiptFactsOf({ title, source, gmail, expenseCandidate: entry }: ExpenseCard): ReceiptFacts {
  const { vendor, vendorRef, amount, currency, transactionDate, sourceEvidence } = entry;
  const excerpt = source.kind === 'provided' ? source.excerpt : '';
  return {
    vendor: vendorRef?.name ?? (vendor === EMAIL_INTAKE_PLACEHOLDER_VENDOR ? '' : vendor),
    amount,
    currency,
    transactionDate,
    text: [title, excerpt, gmail?.subject, gmail?.body.slice(0, MAX_BODY_CHARS), sourceEvidence].join('\n'),
  };
}

/** Mail that the owner sent over from the Inbox brings no answer, so its card may give way like one of the room's own. */
function forwardedCardIds(workspaceId: string, programId: string): Forwarded {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) return new Set();
  const intakes = getDb()
    .select({ resultId: messages.resultId })
    .from(messages)
    .where(and(eq(messages.channelId, channel.id), eq(messages.kind, 'intake'), isNull(messages.origin)))
    .all();
  return new Set(intakes.map(({ resultId }) => resultId));
}

/** It is compared once it has been read. Until then each of the two would wait for the other. */
const isUnread = ({ expenseCandidate: { amount }, lastResolution }: ExpenseCard): boolean =>
  amount === null && !lastResolution;

const settledWithoutImport = (card: ExpenseCard): boolean => cardIsClosed(card.status) && !mayBePosted(card);

function untouchedPull({ id, result: card }: StoredExpense, forwarded: Forwarded): boolean {
  const { action, duplicateReview } = card.expenseCandidate;
  return (
    !forwarded.has(id) &&
    (!action || action.state === 'pending_approval') &&
    !duplicateReview &&
    !mayBePosted(card) &&
    !hasAnswer(card) &&
    !cardIsClosed(card.status)
  );
}

/** A twin has the same amount or holds one of the numbers. Reading every card of the room would take too long. */
function mayMatch({ amount, text }: ReceiptFacts): SQL | undefined {
  const numbers = receiptNumbers(text).slice(0, MAX_SEARCHED_NUMBERS);
  return or(
    sql`CASE WHEN json_valid(payload) THEN abs((payload ->> '$.expenseCandidate.amount') - ${amount}) < 0.02 END`,
    // Numbers hold only letters, digits and hyphens.
    ...numbers.map((number) => sql`payload LIKE ${`%${number}%`}`),
  );
}

export function receiptTwins(
  workspaceId: string,
  programId: string,
  self: { id: string; facts: ReceiptFacts },
): StoredExpense[] {
  const twins = listRoomRecords(workspaceId, programId, mayMatch(self.facts)).flatMap(
    ({ row: { id }, result }) => {
      if (id === self.id || !isExpenseCard(result) || settledWithoutImport(result) || isUnread(result))
        return [];
      const facts = receiptFactsOf(result);
      const match = receiptMatch(self.facts, facts);
      if (match !== 'same_number' && match !== 'same_content') return [];
      return [{ id, result, isOnlyNumber: match === 'same_number' && !isSameCharge(self.facts, facts) }];
    },
  );
  // An account's number stands on every bill. Once the owner has told two of them apart, it says nothing of a third.
  const bills = twins.filter(({ isOnlyNumber }) => isOnlyNumber);
  const isAccount = bills.length > 1 && bills.some(({ result }) => result.expenseCandidate.duplicateReview);
  return isAccount ? twins.filter(({ isOnlyNumber }) => !isOnlyNumber) : twins;
}

const isSurelySame = (card: ExpenseCard, twin: ExpenseCard): boolean =>
  isSameReceipt(receiptFactsOf(card), receiptFactsOf(twin));

const shortTitle = ({ title }: ExpenseCard): string => title.replace(/^Expense:\s*/, '');

/** The lower, the more it matters to the owner. */
function precedence({ id, result }: StoredExpense, forwarded: Forwarded): number {
  const state = result.expenseCandidate.action?.state;
  if (state && MAY_BE_IN_QUICKBOOKS.has(state)) return state === 'confirmed' ? 0 : 1;
  return forwarded.has(id) ? 2 : 3;
}

/** To be read after "possible duplicate of". */
function describeTwin({ id, result }: StoredExpense, forwarded: Forwarded): string {
  const { action, amount, currency, transactionDate } = result.expenseCandidate;
  const what = moneyLabel(amount, currency) + (transactionDate ? ` on ${transactionDate}` : '');
  const purchaseId = action?.state === 'confirmed' && action.providerReference?.purchaseId;
  if (purchaseId) return `Purchase ${purchaseId} in QuickBooks, already logged by Tavrin (${what})`;
  if (action && MAY_BE_IN_QUICKBOOKS.has(action.state))
    return `an expense Tavrin already sent to QuickBooks (${what})`;
  return forwarded.has(id)
    ? `an expense you already forwarded ("${shortTitle(result)}")`
    : `"${shortTitle(result)}", already in this room`;
}

export function settleReceiptTwins(
  workspaceId: string,
  programId: string,
  card: StoredExpense,
  { automatic }: { automatic?: boolean } = {},
): { kind: 'proceed' } | { kind: 'held'; result: RoomResult } {
  if (card.result.expenseCandidate.duplicateReview) return { kind: 'proceed' };
  const twins = receiptTwins(workspaceId, programId, { id: card.id, facts: receiptFactsOf(card.result) });
  if (twins.length === 0) return { kind: 'proceed' };
  const forwarded = forwardedCardIds(workspaceId, programId);

  const close = ({ id, result }: StoredExpense, keeper: StoredExpense) =>
    closeUnposted(
      { workspaceId, programId, id },
      result,
      `Closed: the same receipt as "${shortTitle(keeper.result)}", which is handled there. `,
    );
  // An import that waits goes too, or the card would still ask to be approved.
  const flag = ({ id, result }: StoredExpense, twin: StoredExpense) =>
    writeExpense({ workspaceId, programId, id }, result, {
      ...withoutImport(result.expenseCandidate),
      status: 'possible_duplicate',
      possibleDuplicateOf: describeTwin(twin, forwarded).slice(0, MAX_DESCRIPTION),
    });

  const holding: StoredExpense[] = [];
  for (const twin of twins) {
    if (untouchedPull(twin, forwarded)) {
      if (!expenseAttemptOpen(workspaceId, twin.id))
        (isSurelySame(card.result, twin.result) ? close : flag)(twin, card);
      // One that is flagged waits for the owner's word already: one question about the two of them is enough.
    } else if (!isUnreviewedDuplicate(twin.result.expenseCandidate)) holding.push(twin);
  }
  const [named] = holding.toSorted((a, b) => precedence(a, forwarded) - precedence(b, forwarded));
  if (!named) return { kind: 'proceed' };
  const givesWay = automatic && isSurelySame(card.result, named.result) && untouchedPull(card, forwarded);
  return { kind: 'held', result: (givesWay ? close : flag)(card, named) };
}
