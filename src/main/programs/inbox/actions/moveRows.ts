/** The owner moves a mail: up to a card, back into sorting, or to another room. */
import { createLogger } from '#main/log/index.ts';
import { EmailHandoffRefused, handOffEmailToRoom } from '#main/programs/expenses/index.ts';
import { closeRoomRecordFromSource } from '#main/rooms/cards/index.ts';
import { gmailStateFromLabels, isLiveGmailState } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { moveInboxRowToWork } from '../cards/placeRows.ts';
import { withListenerPaused } from '../cards/roomCards.ts';
import { InboxActionRefused } from '../common.ts';
import { recoverUnreadableRow } from '../ledger/arrivals.ts';
import { rowWorthy } from '../ledger/messageRules.ts';
import { closeAsOwnMail, labelByOwner, markSentToRoom, resetFailedRow } from '../ledger/ownerOutcomes.ts';
import { inTransaction, isPlaceholder, rowById, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { aliasLabels, claimLabelFor } from '../sync/intake.ts';
import { inboxReadTabs } from '../sync/readTabs.ts';
import { failureText, gmailInboxTransport } from '../sync/transport.ts';
import { inboxSendTargets } from '../triage/handoffRooms.ts';
import { kickInbox } from './kickInbox.ts';
import { findOnWork, GONE, refuseInFlight } from './refusals.ts';

const log = createLogger('inbox');

const UNREAD_YET = 'Tavrin couldn’t read this email yet. Retry it first.';

export async function moveInboxLineToWork(workspaceId: string, rowId: string): Promise<{ cardId: string }> {
  const { row } = findOnWork(workspaceId, rowId);
  // Labelled, it would never be read again.
  if (isPlaceholder(row)) throw new InboxActionRefused(UNREAD_YET);
  // A failed row that was sorted already keeps its answer and is reset as if just the card had
  // failed. A new or failed row without one gets the owner's label instead; if that can't be set,
  // the sorting is at work on it. Rows in other states go straight on to the move.
  if (row.state === 'failed' && row.triageJson) resetFailedRow({ ...row, stateReason: 'card_write' });
  else if ((row.state === 'new' || row.state === 'failed') && !labelByOwner(row)) {
    throw new InboxActionRefused('This email is being sorted right now. Try again in a moment.');
  }
  const moved = await moveInboxRowToWork(workspaceId, rowId);
  if (!moved.ok) throw new InboxActionRefused(moved.message);
  return { cardId: moved.cardId };
}

/**
 * Asks Gmail for the mail again and either closes the row as the owner's own mail or puts it back
 * for sorting. If Gmail fails once more, the row stays as it was and the owner sees the reason,
 * cut to 160 characters.
 */
async function readAgain(mailbox: InboxMailbox, row: InboxRow): Promise<'own_mail' | 'read'> {
  const { workspaceId, connectionId, account } = mailbox;
  const meta = await gmailInboxTransport.metadata(connectionId, row.messageId).catch((cause: unknown) => {
    const why = failureText(cause).slice(0, 160);
    throw new InboxActionRefused(`Gmail still couldn’t give this email: ${why}`, { cause });
  });
  // Applies only to mail that Gmail still holds as live. Without metadata the check is skipped,
  // and the recovery below has to cope with its absence.
  if (meta && !rowWorthy(meta, account) && isLiveGmailState(gmailStateFromLabels(meta.labels))) {
    closeAsOwnMail(row.id);
    return 'own_mail';
  }
  const claimLabel = meta && claimLabelFor(meta, aliasLabels(workspaceId));
  // One transaction, so that a recovery that fails midway leaves the row unchanged.
  inTransaction(() =>
    recoverUnreadableRow({ mailbox, row, meta, claimLabel, tabs: inboxReadTabs(workspaceId) }),
  );
  return 'read';
}

export async function retryInboxRow(workspaceId: string, rowId: string): Promise<void> {
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  if (row.state !== 'failed') throw new InboxActionRefused('This email is not waiting for a retry.');
  if (isPlaceholder(row)) {
    // The row is closed as own mail, so there is nothing to start a cycle for.
    if ((await readAgain(mailbox, row)) === 'own_mail') return;
  } else if (!resetFailedRow(row)) throw new InboxActionRefused(GONE);
  // Not waited for. A kick of this kind also runs while the room is paused, since just the kind
  // 'open' is held back.
  kickInbox(workspaceId, 'cycle');
}

/** The other room has the mail now, so its line says so and its card closes. */
export function noteSentToRoom(workspaceId: string, row: InboxRow, roomName: string): void {
  // It may have got its card, or passed it on, while the other room was reading it.
  const { display, resultId: cardId } = rowById(row.id) ?? row;
  // The line is marked before the card is closed. The mail has been handed over by now, so a card
  // that won't close is logged and must not make the sending look failed.
  markSentToRoom(row.id, `Sent to ${roomName}`);
  try {
    if (display === 'card' && cardId) {
      withListenerPaused(() =>
        closeRoomRecordFromSource(workspaceId, INBOX_PROGRAM_ID, cardId, 'sent_to_room', { ownerDid: true }),
      );
    }
  } catch (err) {
    log.warn({ err, cardId }, 'An Inbox card sent to a room did not close; the next run aligns it');
  }
}

/**
 * Checks, hands over, and updates the line only after the other room has accepted the mail. A
 * refusal leaves the row and its card untouched.
 */
export async function sendInboxRowToRoom(workspaceId: string, rowId: string, programId: string) {
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  refuseInFlight(row);
  // A claimed mail belongs elsewhere and is refused with its label as the reason. If the claim
  // comes from an earlier sending, the owner may send it again.
  if (row.claimLabel && row.stateReason !== 'sent_to_room')
    throw new InboxActionRefused(`${row.claimLabel}.`);
  if (!row.senderAddress && !row.subject) throw new InboxActionRefused(UNREAD_YET);
  // Checked against the rooms on offer now, because the id comes from the caller and a room may
  // have stopped taking mail.
  if (!inboxSendTargets(mailbox).some((target) => target.programId === programId)) {
    throw new InboxActionRefused(
      'That room does not take email from this inbox. Set it up in its Channels tab.',
    );
  }

  const mail = { programId, account: mailbox.account, messageId: row.messageId };
  const handed = await handOffEmailToRoom(workspaceId, mail).catch((cause: unknown) => {
    // A refusal by the other room keeps its wording for the owner; any other error passes through
    // unchanged.
    throw cause instanceof EmailHandoffRefused ? new InboxActionRefused(cause.message, { cause }) : cause;
  });
  noteSentToRoom(workspaceId, row, handed.roomName);
  return { ...handed, programId };
}
