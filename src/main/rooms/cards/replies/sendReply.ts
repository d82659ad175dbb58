/*
 * Sends a reviewed draft through Gmail and writes the outcome on its card. The card is checked
 * first, then the room's program may refuse, then one transaction writes the audit event and moves
 * the card from ready to sending; only after that is Gmail called. A matching receipt completes
 * the card, a plain not_sent returns it to review, and everything else leaves it unconfirmed, from
 * where it cannot be sent again. The set of sends in flight tells a running delivery from one that
 * was cut off.
 */
import { z } from 'zod';
import { auditTrail, getDb, resolveActor, timestamp, type AuditEvent } from '#main/db/index.ts';
import { recordSourceClaim } from '#main/email/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { resultStatus, type ActionReceipt, type RoomResult } from '#shared/rooms/roomResult.ts';
import { changeCardAsItIsNow, type CardAddress } from '../store/changeCard.ts';
import { changeRoomRecord, getRoomRecord } from '../store/records.ts';
import { markableMessageId, markSourceRead, readReceipt } from './markRead.ts';
import { beforeSourceWrite, callGmailJson, selectedGmailConnection } from './sourceConnection.ts';

const log = createLogger('room-cards');

/**
 * Used as the tool to call, as the name looked up among a connection's disabled tools, and in the
 * audit details. selectedGmailConnection compares against the same literal for dry-run
 * connections, so a rename must change both.
 */
export const REPLY_TOOL = 'gmail_reply_checked';
export const UNUSABLE_REPLY_ADDRESS =
  'This email has no reply address that Tavrin can use. Copy the draft and reply in Gmail.';

/** The cards whose reply this process is delivering. Any other card that is `sending` was cut off. */
export const sendsInFlight = new Set<string>();

/**
 * An answer that does not fit this shape makes parse throw, which askGmailToSend turns into
 * unconfirmed.
 */
const checkedReplySchema = z.object({
  status: z.enum(['sent', 'not_sent', 'unconfirmed']),
  messageId: z.string().optional(),
  threadId: z.string().optional(),
  error: z.string().optional(),
});

/**
 * What the checks have proved present: on the card itself gmail and connectionId may be missing.
 */
interface SendableReply {
  card: RoomResult;
  gmail: GmailSnapshot;
  connectionId: string;
  sourceMessageId: string;
}

/** Fails unless the reviewed reply of this revision can leave from the account that it was written for. */
export function requireSendableReply(
  { workspaceId, programId, id }: CardAddress,
  revision: number,
): SendableReply {
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  const { source, gmail, connectionId } = card;
  // Ties the send to the text that was reviewed. If revision 4 was reviewed and the card now
  // stands at 5, a request with 4 ends here as a conflict.
  if (card.revision !== revision)
    throw new ServiceError('CONFLICT', 'The draft changed. Reopen the saved result.');
  if (source.kind !== 'gmail' || !gmail || !connectionId)
    throw new ServiceError('BAD_REQUEST', 'Provided material has no send action.');
  // The text on any other card is a note to the owner, not a letter to the sender.
  if (card.workType !== 'draft') throw new ServiceError('BAD_REQUEST', 'This card holds no reply to send.');
  if (!gmail.recipient) throw new ServiceError('PRECONDITION_FAILED', UNUSABLE_REPLY_ADDRESS);
  // The stored status alone is not enough; the status that resultStatus works out from the card
  // must be ready as well.
  if (card.status !== 'ready' || resultStatus(card) !== 'ready')
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'Complete missing information and review the saved draft first.',
    );
  // The lookup throws by itself when no usable Gmail account is selected, so this comparison
  // catches the other case: a usable account, but not the one on the card.
  if (selectedGmailConnection(workspaceId, programId, REPLY_TOOL) !== connectionId)
    throw new ServiceError('CONFLICT', 'Selected Gmail account changed. Refresh triage.');
  return { card, gmail, connectionId, sourceMessageId: source.messageId };
}

/** Sends the reply that the owner reviewed at this revision, once. Answers the card with the outcome. */
export async function sendRoomRecordChecked(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): Promise<RoomResult> {
  const address = { workspaceId, programId, id };
  const reply = requireSendableReply(address, revision);
  // Asked only after the card has passed its checks. A refusal leaves before anything is written,
  // and settle is not called for it.
  const { refuse, settle } = beforeSourceWrite(workspaceId, programId, id, 'send', reply.sourceMessageId);
  if (refuse) throw new ServiceError('CONFLICT', refuse);
  try {
    // A throw from the audit or from the claim goes to the catch below, so Gmail is not called
    // without both.
    getDb().transaction(() => {
      // What cannot be recorded does not leave.
      auditTrail.auditStrict(workspaceId, sendEvent(id, reply));
      changeRoomRecord(workspaceId, programId, id, revision, (card) => {
        // Looks at the status again on the card being changed, since the earlier check was made on
        // a separate read.
        if (card.status !== 'ready') throw new ServiceError('CONFLICT', 'Result is no longer ready');
        return { ...card, status: 'sending' };
      });
    });
  } catch (error) {
    // The program did not refuse the write, so it has to hear that the write came to nothing.
    settle('failed');
    throw error;
  }
  // No await lies between the claim and this line, so no other code in this process can run and
  // find the card sending but absent from the set.
  sendsInFlight.add(id);
  try {
    return await deliverClaimedReply(address, reply, settle);
  } finally {
    // Runs after the card's final write, or after a throw, so a card that is still sending from
    // then on counts as cut off.
    sendsInFlight.delete(id);
  }
}

/** That a reply left, never its recipient or its words. */
const sendEvent = (cardId: string, { connectionId, gmail }: SendableReply): AuditEvent => ({
  ...resolveActor(),
  action: 'external.send',
  outcome: 'success',
  objectType: 'connection',
  objectId: connectionId,
  objectName: gmail.account,
  trigger: 'manual',
  details: { tool: REPLY_TOOL, sideEffect: 'external_send', origin: 'room_reply', cardId },
});

/** Nothing before the last write may throw: the mail may be out. */
async function deliverClaimedReply(
  address: CardAddress,
  reply: SendableReply,
  settle: ReturnType<typeof beforeSourceWrite>['settle'],
): Promise<RoomResult> {
  // A failed call comes back as an unconfirmed answer instead of an exception.
  const answer = await askGmailToSend(address.id, reply);
  // Needs all three: status sent, the thread of the snapshot, and a message id. An answer of sent
  // for thread t2, when the snapshot has t1, gives false and ends below as unconfirmed.
  const sentId = answer.status === 'sent' && answer.threadId === reply.gmail.threadId && answer.messageId;

  if (sentId) {
    // The steps up to the card's write keep their failures to themselves: settle and claimOwnReply
    // log them, and markAnswered returns them as a receipt.
    settle('done', { sentMessageId: sentId });
    claimOwnReply(address.workspaceId, reply.gmail, sentId);
    const at = timestamp();
    const marking = await markAnswered(address, reply.card, at);
    // Builds on the card passed to the callback, not on reply.card, which was read before the
    // awaits and may be out of date.
    return changeCardAsItIsNow(address, (card) => withSentReply(card, { at, receipt: sentId }, marking));
  }

  // Only an explicit not_sent counts as unsent. A sent answer with a wrong thread or no id is
  // doubtful, because a mail may have left.
  const isUnsent = answer.status === 'not_sent';
  settle(isUnsent ? 'failed' : 'unconfirmed');
  const error = answer.error ?? 'No matching receipt was returned. Check Gmail before continuing.';
  const reason = isUnsent ? 'It was not sent' : 'It was never confirmed';
  // The event written with the claim already says success, so a failure is added as a second event
  // that gives the reason.
  auditTrail.auditLenient(address.workspaceId, {
    ...sendEvent(address.id, reply),
    outcome: 'failure',
    reason,
  });
  // An unsent reply needs a new review before it can be ready again. An unconfirmed one is stopped
  // by the ready check in requireSendableReply, which prevents a second copy of a mail that may be
  // out.
  return changeCardAsItIsNow(address, (card) =>
    isUnsent
      ? { ...card, status: 'needs_review', reviewed: false, receipt: undefined, error }
      : withUnconfirmedReply(card, error),
  );
}

async function askGmailToSend(
  cardId: string,
  { card, gmail, connectionId }: SendableReply,
): Promise<z.infer<typeof checkedReplySchema>> {
  try {
    // The snapshot goes along with the draft as the expected state of the mail.
    const answer = await callGmailJson(connectionId, REPLY_TOOL, { expected: gmail, body: card.draft });
    return checkedReplySchema.parse(answer);
  } catch (err) {
    // Covers tool errors, text that is not JSON and answers of the wrong shape alike. None of them
    // proves that the mail stayed, so the status must not be not_sent.
    log.warn({ err, cardId }, 'A reply got no answer from Gmail');
    return {
      status: 'unconfirmed',
      error: 'Delivery could not be confirmed. Check Sent in Gmail. This card cannot resend.',
    };
  }
}

/** Answers what to note on the card. Marking a message read that is so already changes nothing. */
export async function markAnswered(
  address: CardAddress,
  card: RoomResult,
  at: string,
): Promise<ActionReceipt[]> {
  const messageId = markableMessageId(card);
  // With nothing to mark, the card gets no receipt about reading at all.
  if (!messageId) return [];
  try {
    await markSourceRead(
      address,
      { connectionId: card.connectionId, messageId },
      'Selected Gmail account changed before its read status could be updated.',
    );
    return [readReceipt(messageId, at)];
  } catch (failure) {
    // An error with an empty message also falls through to the general text.
    const error =
      (failure instanceof Error && failure.message) || 'Gmail did not confirm the read-status update.';
    // A failed marking does not touch the outcome of the reply; it is only noted beside it.
    return [{ action: 'mark_source_read', status: 'unconfirmed', at, error }];
  }
}

/** So that no room takes the reply for new mail. */
export function claimOwnReply(
  workspaceId: string,
  { account, threadId }: GmailSnapshot,
  messageId: string,
): void {
  try {
    const owner = { kind: 'tavrin_outbound' } as const;
    recordSourceClaim({ workspaceId, account, messageId, threadId, owner, origin: 'room_reply' });
  } catch (err) {
    // The mail has left by now, so a missing claim is logged and the card can still be completed.
    log.warn({ err, messageId }, 'Could not record a sent reply as our own mail');
  }
}

/**
 * Keeps the earlier receipts and appends the new ones in order: a card with one receipt, sent and
 * then marked read, ends with three. Any old error is cleared.
 */
export function withSentReply(
  card: RoomResult,
  proof: Pick<ActionReceipt, 'at' | 'receipt' | 'confirmedBy'>,
  further: readonly ActionReceipt[] = [],
): RoomResult {
  const sent: ActionReceipt = { action: 'send_source_reply', status: 'completed', ...proof };
  return {
    ...card,
    status: 'completed',
    reviewed: true,
    receipt: proof.receipt,
    error: undefined,
    actionReceipts: [...card.actionReceipts, sent, ...further],
  };
}

/**
 * Clears the receipt, since there is no proof of sending, and keeps the error both on the card and
 * in the appended receipt.
 */
export function withUnconfirmedReply(card: RoomResult, error: string): RoomResult {
  const doubt: ActionReceipt = { action: 'send_source_reply', status: 'unconfirmed', at: timestamp(), error };
  return {
    ...card,
    status: 'unconfirmed',
    reviewed: false,
    receipt: undefined,
    error,
    actionReceipts: [...card.actionReceipts, doubt],
  };
}
