/*
 * Marks the Gmail message behind a card as read. markSourceRead does the outside write alone: it
 * checks the account, lets the program object, calls Gmail and reports the outcome.
 * markRoomRecordRead wraps it for a completed card, checking the card first and adding the receipt
 * once Gmail has agreed. Other code that calls markSourceRead has to record the receipt itself,
 * for which readReceipt gives the shape.
 */
import { timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import type { ActionReceipt, RoomResult } from '#shared/rooms/roomResult.ts';
import { changeCardAsItIsNow, type CardAddress } from '../store/changeCard.ts';
import { getRoomRecord } from '../store/records.ts';
import { beforeSourceWrite, callGmailTool, selectedGmailConnection } from './sourceConnection.ts';

/**
 * Used both to select the connection and to make the call, so the account is chosen for the very
 * tool that runs.
 */
const MARK_READ = 'gmail_mark_read';

/**
 * States a completed marking, so it is to be made after the call has succeeded.
 */
export const readReceipt = (messageId: string, at: string): ActionReceipt => ({
  action: 'mark_source_read',
  status: 'completed',
  at,
  receipt: messageId,
});

/** The message that may be marked read once the card is done. */
export const markableMessageId = ({ source, gmail, availableActions }: RoomResult): string | undefined =>
  source.kind === 'gmail' && gmail && availableActions.includes('mark_source_read')
    ? source.messageId
    : undefined;

/** In the account that the card was read from, and in no other. Writes nothing on the card. */
export async function markSourceRead(
  { workspaceId, programId, id }: CardAddress,
  source: { connectionId: string | undefined; messageId: string },
  accountChanged = 'Selected Gmail account changed. Refresh the review.',
): Promise<void> {
  const connectionId = selectedGmailConnection(workspaceId, programId, MARK_READ);
  // The owner may have selected another account since the card was read, and the message id
  // belongs to the old one.
  if (connectionId !== source.connectionId) throw new ServiceError('CONFLICT', accountChanged);
  // From here on the outcome has to be settled, as 'failed' or as 'done'.
  const { refuse, settle } = beforeSourceWrite(workspaceId, programId, id, 'mark_read', source.messageId);
  if (refuse) throw new ServiceError('CONFLICT', refuse);
  try {
    await callGmailTool(connectionId, MARK_READ, { messageIds: [source.messageId] });
  } catch (error) {
    settle('failed');
    throw error;
  }
  // Stands outside the try, so that an error from this line is not settled a second time as a
  // failure.
  settle('done');
}

/** "Mark read" on a card that is completed. */
export async function markRoomRecordRead(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): Promise<RoomResult> {
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  // The owner clicked on a card as they saw it; an older revision is turned away before the other
  // checks.
  if (card.revision !== revision)
    throw new ServiceError('CONFLICT', 'This item changed. Reload it before marking read.');
  if (card.source.kind !== 'gmail' || !card.gmail)
    throw new ServiceError('BAD_REQUEST', 'This item is not connected to Gmail.');
  if (card.status !== 'completed')
    throw new ServiceError('PRECONDITION_FAILED', 'Complete the item before marking it read.');
  // Source and snapshot were checked above, so undefined here means that the card does not offer
  // the action.
  const messageId = markableMessageId(card);
  if (!messageId)
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'Reconnect Gmail with modify access to mark messages read.',
    );

  const address = { workspaceId, programId, id };
  await markSourceRead(address, { connectionId: card.connectionId, messageId });
  // The card may have changed while Gmail was called. The message is read by now, so the receipt
  // is added to the card as it stands and not tied to the revision from the click.
  return changeCardAsItIsNow(address, (current) => ({
    ...current,
    actionReceipts: [...current.actionReceipts, readReceipt(messageId, timestamp())],
  }));
}
