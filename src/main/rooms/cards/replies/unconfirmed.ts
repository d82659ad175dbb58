/*
 * Settles replies and proposed actions whose outcome is unknown, either on the owner's word or by
 * looking for the reply in Gmail. At start-up, cards still marked as sending are first turned into
 * unconfirmed ones, and those are then looked up one after another. An answer from the owner is
 * applied to the revision that was passed in, while a Gmail lookup applies its result to the card
 * as it stands afterwards. Both ways check inside the change that the card still waits, and both
 * record a delivered reply through `withSentReply`.
 */
import { and, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  awaitsActionOutcome,
  awaitsReplyOutcome,
  resultStatus,
  type ActionReceipt,
  type RoomResult,
} from '#shared/rooms/roomResult.ts';
import { changeCard, changeCardAsItIsNow, type CardAddress } from '../store/changeCard.ts';
import { cardField, getRoomRecord, recordOf, ROOM_RESULT } from '../store/records.ts';
import {
  claimOwnReply,
  markAnswered,
  sendsInFlight,
  withSentReply,
  withUnconfirmedReply,
} from './sendReply.ts';
import { callGmailJson, selectedGmailConnection } from './sourceConnection.ts';

const log = createLogger('room-cards');

export const INTERRUPTED_SEND =
  'Tavrin closed while this reply was being sent. Check Sent in Gmail, then say what happened.';

const FIND_TOOL = 'gmail_find_checked_reply';

/**
 * A message without an id cannot pass as found: the parse throws, and the card keeps its state.
 */
const checkedReplyLookupSchema = z.discriminatedUnion('status', [
  z.object({ status: z.literal('found'), messageId: z.string().min(1), threadId: z.string() }),
  z.object({ status: z.literal('not_found') }),
]);

const notWaiting = () => new ServiceError('CONFLICT', 'This card is not waiting on a delivery check.');

/** The owner says what became of a reply, or of a proposed action, that nobody could confirm. */
export function resolveUnconfirmedRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  outcome: 'sent' | 'not_sent',
): RoomResult {
  return changeCard({ workspaceId, programId, id }, revision, (card) => {
    // Actions come first. If both checks hold for a card, this answer settles its actions and
    // leaves the reply as it was.
    if (awaitsActionOutcome(card)) return withSettledActions(card, outcome === 'sent');
    if (!awaitsReplyOutcome(card)) throw notWaiting();
    if (outcome === 'sent') return withSentReply(card, { at: timestamp(), confirmedBy: 'owner' });
    // The error goes before the status is worked out, so that `resultStatus` judges the card
    // without it.
    const next = { ...card, reviewed: true, error: undefined };
    return { ...next, status: resultStatus(next) };
  });
}

/**
 * With two unconfirmed actions and one available, "sent" makes the two executed and adds two
 * receipts, while "not sent" makes them available again and adds none. Actions in other states
 * stay untouched.
 */
function withSettledActions(card: RoomResult, hasHappened: boolean): RoomResult {
  const done = hasHappened ? card.proposedActions.filter(({ status }) => status === 'unconfirmed') : [];
  const receipts = done.map(({ key }): ActionReceipt => ({
    action: 'proposed_action',
    status: 'completed',
    at: timestamp(),
    key,
    via: 'fast_path',
    confirmedBy: 'owner',
  }));
  const next: RoomResult = {
    ...card,
    error: undefined,
    proposedActions: card.proposedActions.map((action) =>
      action.status === 'unconfirmed'
        ? { ...action, status: hasHappened ? 'executed' : 'available' }
        : action,
    ),
    actionReceipts: [...card.actionReceipts, ...receipts],
  };
  // One executed primary action completes the whole card, whatever else is open on it. `done` is
  // empty after "not sent", so that answer can never complete a card here.
  if (done.some(({ primary }) => primary)) return { ...next, status: 'completed', reviewed: true };
  return { ...next, status: resultStatus(next) };
}

/** "Check Gmail": completes the card when its reply stands in the thread. */
export async function checkRoomRecordReply(
  workspaceId: string,
  programId: string,
  id: string,
): Promise<{ found: boolean; result: RoomResult }> {
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  const { gmail } = card;
  if (!gmail || !awaitsReplyOutcome(card)) throw notWaiting();
  // The lookup must run in the account that the card came from, since another mailbox would not
  // hold the reply.
  const connectionId = selectedGmailConnection(workspaceId, programId, FIND_TOOL);
  if (connectionId !== card.connectionId)
    throw new ServiceError('CONFLICT', 'Selected Gmail account changed. Check Sent in Gmail instead.');

  const reply = checkedReplyLookupSchema.parse(
    await callGmailJson(connectionId, FIND_TOOL, { expected: gmail }),
  );
  // A reply found in another thread counts as not found. The card is read again because it may
  // have changed during the call.
  if (reply.status !== 'found' || reply.threadId !== gmail.threadId)
    return { found: false, result: getRoomRecord(workspaceId, programId, id).result };

  claimOwnReply(workspaceId, gmail, reply.messageId);
  const address = { workspaceId, programId, id };
  // One time serves both the marking and the sent reply, so the two agree.
  const at = timestamp();
  // Whoever sent it was cut off before, or never learnt that there was anything to mark.
  const marking = await markAnswered(address, card, at);
  // The owner may have answered during the awaits above, so the card's state is checked once more
  // within the change.
  const result = changeCardAsItIsNow(address, (current) => {
    if (!awaitsReplyOutcome(current)) throw notWaiting();
    return withSentReply(current, { at, receipt: reply.messageId }, marking);
  });
  return { found: true, result };
}

/** Of every workspace. */
function gmailCardsIn(status: 'sending' | 'unconfirmed'): { address: CardAddress; card: RoomResult }[] {
  // Rows that `recordOf` cannot turn into a record drop out through the empty array. The status
  // enters the SQL as text, so its type must stay a union of fixed words.
  return getDb()
    .select()
    .from(feedItems)
    .where(
      and(
        eq(feedItems.recordType, ROOM_RESULT),
        // Written out: SQLite takes a partial index only for the very value that it names.
        eq(cardField('status'), sql.raw(`'${status}'`)),
        eq(cardField('source.kind'), 'gmail'),
      ),
    )
    .all()
    .flatMap((row) => recordOf(row) ?? [])
    .map(({ row, result }) => ({
      address: { workspaceId: row.workspaceId, programId: result.programId, id: row.id },
      card: result,
    }));
}

/** A reply that a restart cut off may have left: it is never sent again unless the owner says so. */
export function recoverInterruptedRoomSends(): { cards: number } {
  let cards = 0;
  for (const { address, card } of gmailCardsIn('sending')) {
    // Cards that carry an expense are no replies, so they keep their status here.
    const isImport = card.workType === 'expense_candidate' || card.expenseCandidate?.action;
    // A send that this process still has under way was not interrupted.
    if (isImport || sendsInFlight.has(address.id)) continue;
    try {
      changeCard(address, card.revision, (current) => withUnconfirmedReply(current, INTERRUPTED_SEND));
      cards++;
    } catch (err) {
      log.warn({ err, cardId: address.id }, 'Could not recover an interrupted reply');
    }
  }
  return { cards };
}

/** Once at start-up, when the connections are back. What stays unconfirmed waits for the owner. */
export async function checkUnconfirmedRoomReplies(): Promise<{ checked: number; completed: number }> {
  // Must come before the query below, so that the cards it has just turned into unconfirmed ones
  // are looked up too.
  recoverInterruptedRoomSends();
  // The stored status alone is not enough: `checkRoomRecordReply` throws for a card that awaits no
  // reply.
  const waiting = gmailCardsIn('unconfirmed').filter(({ card }) => awaitsReplyOutcome(card));
  let completed = 0;
  // A failed lookup leaves its card unconfirmed and does not stop the rest. With three waiting, of
  // which one is found, one is not and one throws, the result is 3 checked and 1 completed.
  for (const { address } of waiting) {
    try {
      const { found } = await checkRoomRecordReply(address.workspaceId, address.programId, address.id);
      if (found) completed++;
    } catch (err) {
      log.warn({ err, cardId: address.id }, 'Could not look for an unconfirmed reply in Gmail');
    }
  }
  return { checked: waiting.length, completed };
}
