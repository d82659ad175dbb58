/** The ids of accounts and vendors mean others in another company, so a card is good for one company only. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sql } from 'drizzle-orm';
import { ServiceError } from '#main/lib/index.ts';
import { cardField, findRoomRecord, openCardIds } from '#main/rooms/cards/index.ts';
import { quickBooksCompanyOf, roomQuickBooksCompany } from '#main/rooms/requests/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { NEVER_SENT } from '#shared/expenses/index.ts';
import { programCardIsLocked } from '#shared/rooms/index.ts';
import { withoutImport } from './closeUnposted.ts';
import { isExpenseCard, writeExpense, type CardAddress, type ExpenseCard } from './expenseCard.ts';

export const OTHER_COMPANY =
  'The accounts on this expense are not from the QuickBooks company that the room uses now, so nothing was posted.';

const READ_AGAIN = 'Not posted: this expense has to be read again for the room’s present QuickBooks company.';

/** What held for one company's books. */
export const OF_NO_COMPANY = {
  companyId: null,
  vendorRef: null,
  sourceAccountRef: null,
  categoryAccountRef: null,
  possibleDuplicateOf: null,
  duplicateReview: null,
} as const;

export const isReadFor = ({ expenseCandidate: { companyId } }: ExpenseCard, connectionId: string): boolean =>
  companyId !== null && companyId === quickBooksCompanyOf(connectionId);

/** Leaves a card of another company unread, for the queue to take up. Answers whether it was one. */
export function forgetOtherCompany(at: CardAddress): boolean {
  const card = findRoomRecord(at.workspaceId, at.programId, at.id)?.result;
  if (!card || !isExpenseCard(card) || programCardIsLocked(card.status)) return false;
  const { companyId, action, vendorRef, sourceAccountRef, categoryAccountRef } = card.expenseCandidate;
  const hasIds = Boolean(companyId ?? vendorRef ?? sourceAccountRef ?? categoryAccountRef);
  const live = roomQuickBooksCompany(at.workspaceId, at.programId);
  if (!hasIds || !live || live === companyId || (action && !NEVER_SENT.has(action.state))) return false;
  writeExpense(
    at,
    card,
    { ...withoutImport(card.expenseCandidate), ...OF_NO_COMPANY, status: 'missing_info' },
    {
      status: 'needs_review',
      cautions: [...new Set([READ_AGAIN, ...card.cautions])],
      missing: [],
      lastResolution: undefined,
      resolutionBlocker: undefined,
      error: undefined,
    },
  );
  return true;
}

/** Spares the owner the refusal below; nothing relies on it. Of hundreds of cards each has a turn of its own. */
export async function forgetOtherCompanies(workspaceId: string, programId: string): Promise<void> {
  const room = roomRow(workspaceId, programId);
  const live = roomQuickBooksCompany(workspaceId, programId);
  if (!room || !live) return;
  const isOfAnother = sql`${cardField('expenseCandidate.companyId')} IS NOT ${live}`;
  for (const id of openCardIds(workspaceId, room.sessionId, isOfAnother)) {
    forgetOtherCompany({ workspaceId, programId, id });
    await nextTurn();
  }
}

/** Writes on the card before it refuses, so it must not be called inside a transaction. */
export function assertReadFor(at: CardAddress, card: ExpenseCard, connectionId: string): void {
  if (isReadFor(card, connectionId)) return;
  let next = 'Check the room’s QuickBooks account in Sources.';
  if (forgetOtherCompany(at)) {
    next = roomRow(at.workspaceId, at.programId)?.queueProcessingEnabled
      ? 'It is being read again.'
      : 'Choose Resolve on its card to have it read again.';
  }
  throw new ServiceError('PRECONDITION_FAILED', `${OTHER_COMPANY} ${next}`);
}
