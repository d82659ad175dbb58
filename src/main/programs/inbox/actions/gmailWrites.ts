/** The owner's actions that change a mail in Gmail: check, record, write, settle. None is tried again by itself. */
import { eq } from 'drizzle-orm';
import { inboxMessages as messages } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { latestDoneUnsubscribe, parseReceipts, shielded, type UnsubscribeDone } from '#shared/inbox/index.ts';
import { syncCardsFor } from '../cards/cardSync.ts';
import { InboxActionRefused } from '../common.ts';
import {
  ownerReasonOf,
  recordInboxReceipt,
  settleInboxReceipt,
  type Settlement,
} from '../ledger/receipts.ts';
import { fromSomeoneElse, rowById, selectRows, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { ofThread } from '../ledger/threads.ts';
import { failureText } from '../sync/transport.ts';
import { gmailInboxWriter as writer, InboxWriteRefused, type InboxWriteAction } from '../sync/writer.ts';
import { inboxActionAvailability } from '../triage/ownerActions.ts';
import { mailboxOrRefuse, recordInboxUnsubscribe } from '../triage/ownerRules.ts';
import { inboxConnection } from '../views/connection.ts';
import { inboxUnsubscribeConfirmation } from '../views/words.ts';
import { findOnWork, refuseInFlight } from './refusals.ts';

const log = createLogger('inbox');

/**
 * The two undo actions are left out: they have functions of their own below, and a click on a line
 * can't ask for them.
 */
export type GmailAction = Exclude<InboxWriteAction, 'mark_unread' | 'unarchive'>;

const CANNOT: Record<GmailAction, string> = {
  mark_read: 'Tavrin can’t mark this email read. Check the Gmail connection, or do it in Gmail.',
  archive: 'Tavrin can’t archive this email. Check the Gmail connection, or do it in Gmail.',
  unsubscribe: 'Tavrin can’t unsubscribe from this sender. Open the email in Gmail and use its own link.',
};

/** The request may have arrived, though no answer came back. */
const LOST =
  /timed? ?out|took too long|abort|socket hang up|ECONNRESET|EPIPE|fetch failed|terminated|(?:connection|side) (?:was )?(?:closed|lost|reset)|premature close/i;

/** The tool's own words are the cause of what the writer throws. */
function errorText(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  // Both texts are joined, so that a timeout named only in the cause is still recognised by LOST.
  return cause ? `${failureText(error)}: ${failureText(cause)}` : failureText(error);
}

type Written =
  | { outcome: 'done'; unsubscribe: UnsubscribeDone | undefined }
  | { outcome: 'failed' | 'unconfirmed'; error: string; isRefusal: boolean };

/**
 * The receipt is settled first, so that the cards are synced from the outcome and not from the
 * attempt.
 */
function settleInboxOwnerWrite(
  workspaceId: string,
  messageIds: readonly string[],
  action: InboxWriteAction,
  outcome: Written['outcome'],
  settlement: Settlement,
): void {
  settleInboxReceipt(workspaceId, messageIds, action, outcome, settlement);
  syncCardsFor(workspaceId, messageIds);
}

/**
 * Carries out one write and always settles its receipt, whether Gmail agreed or not. A failed
 * write is returned as a value and not thrown; the callers decide what the owner is told.
 */
async function writeWithReceipt(
  { workspaceId, connectionId }: InboxMailbox,
  row: InboxRow,
  action: InboxWriteAction,
  messageIds: readonly string[],
): Promise<Written> {
  // Recorded before Gmail is called, so that the attempt is on record while the answer is still
  // out.
  recordInboxReceipt(workspaceId, messageIds, action, 'line');
  const written = await writer.write(connectionId, action, messageIds).then(
    ({ unsubscribe }): Written => ({ outcome: 'done', unsubscribe }),
    (failure: unknown): Written => {
      const error = errorText(failure);
      // "fetch failed" gives unconfirmed, because the change may have been made; an error that
      // matches none of the patterns counts as failed. The owner is told to check Gmail first in
      // the one case, and simply to try again in the other.
      const outcome = LOST.test(error) ? 'unconfirmed' : 'failed';
      const details = { rowId: row.id, action, outcome, error: error.slice(0, 200) };
      log.warn(details, 'An Inbox line action did not finish in Gmail');
      return { outcome, error, isRefusal: failure instanceof InboxWriteRefused };
    },
  );
  // An unsubscribed line stays for a while, to say so.
  const stays = action === 'unsubscribe' && rowById(row.id)?.display !== 'card';
  // The row was read afresh for this, since its mail may have become a card during the write.
  // Without an owner reason the settlement names none, which is how the unsubscribed line keeps
  // its place.
  const ownerReason = stays ? undefined : ownerReasonOf({ action, origin: 'line' });
  settleInboxOwnerWrite(workspaceId, messageIds, action, written.outcome, { ...written, ownerReason });
  return written;
}

/** The row's message, and the other mail of its conversation that still needs the write. Never the owner's own. */
function conversationTargets(mailbox: InboxMailbox, row: InboxRow, action: GmailAction): string[] {
  // Unsubscribing concerns one sender and one link, so the rest of the conversation is left out,
  // as it is when the row is the owner's own mail.
  if (action === 'unsubscribe' || row.senderAddress === mailbox.account) return [row.messageId];
  // Marking read looks for unread mail, archiving for mail still in the inbox.
  const needsIt = eq(action === 'mark_read' ? messages.gmailUnread : messages.gmailInInbox, true);
  const others = selectRows(ofThread(mailbox.id, row.threadId), fromSomeoneElse(mailbox.account), needsIt)
    .all()
    .filter(({ gmailGone }) => !gmailGone);
  // The row's own message comes first and is included even if it no longer needs the write.
  // Usually the query finds it as well, hence the Set.
  return [...new Set([row, ...others].map(({ messageId }) => messageId))];
}

/**
 * Returns only when Gmail has confirmed the write. Everything else is an InboxActionRefused whose
 * text is meant for the owner, or an unexpected error passed on as it is. The notice is null where
 * the line itself shows the result.
 */
export async function gmailWrite(
  mailbox: InboxMailbox,
  row: InboxRow,
  action: GmailAction,
): Promise<{ notice: string | null }> {
  refuseInFlight(row);
  const isAvailable = inboxActionAvailability(row, inboxConnection(mailbox))[action];
  if (!isAvailable || !writer.canWrite(mailbox.connectionId, action))
    throw new InboxActionRefused(CANNOT[action]);
  // A second click must not write to the sender again.
  const receipts = parseReceipts(row.actionReceiptsJson);
  // A change that is still under way blocks a second one, whichever action it was.
  if (shielded(receipts))
    throw new InboxActionRefused('Gmail is still making your last change to this email.');
  if (action === 'unsubscribe' && latestDoneUnsubscribe(receipts)) {
    throw new InboxActionRefused('You already unsubscribed from this sender.');
  }

  const written = await writeWithReceipt(mailbox, row, action, conversationTargets(mailbox, row, action));
  if (written.outcome !== 'done') {
    if (written.outcome === 'unconfirmed') {
      throw new InboxActionRefused('Gmail did not confirm the change. Check Gmail, then try again.');
    }
    throw new InboxActionRefused(
      written.isRefusal
        ? `Unsubscribe didn’t work: ${written.error.slice(0, 200)}`
        : 'Gmail could not make this change. Try again.',
    );
  }
  if (action !== 'unsubscribe') return { notice: null };
  // Remembered only after a confirmed unsubscribe, as the other outcomes have thrown by now.
  recordInboxUnsubscribe(mailbox.workspaceId, row);
  // An empty name falls through to the address, and an empty address to the general words.
  const sender = row.senderName || row.senderAddress || 'this sender';
  return {
    notice: row.display === 'card' ? inboxUnsubscribeConfirmation(sender, written.unsubscribe) : null,
  };
}

/** Null when the sender's link is used. */
export async function inboxUnsubscribeAddress(workspaceId: string, rowId: string): Promise<string | null> {
  // This looks up where an unsubscribe mail would go and sends nothing, so it can be shown before
  // the owner agrees.
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  const { to } = await writer.previewUnsubscribe(mailbox.connectionId, row.messageId).catch((cause) => {
    throw new InboxActionRefused(CANNOT.unsubscribe, { cause });
  });
  return to;
}

/** Mail that needs the owner is never marked with the rest. */
export async function markInboxSenderRead(workspaceId: string, rowIds: readonly string[]) {
  const mailbox = mailboxOrRefuse(workspaceId);
  const marked: string[] = [];
  const failed: string[] = [];
  for (const id of rowIds) {
    // Read anew on each turn: marking one mail covers its conversation, so a later id of the same
    // thread may need nothing more. Such a row is skipped and appears in neither list.
    const row = rowById(id);
    if (row?.mailboxId !== mailbox.id || row.state === 'done' || row.display === 'card' || !row.gmailUnread)
      continue;
    try {
      await gmailWrite(mailbox, row, 'mark_read');
      marked.push(id);
    } catch (error) {
      // A refusal concerns one mail and the loop goes on; any other error ends it, and mails
      // marked before that stay marked.
      if (!(error instanceof InboxActionRefused)) throw error;
      failed.push(id);
    }
  }
  // Thrown only when nothing worked. Of three ids, one marked, one refused and one on a card give
  // one entry in rowIds and one in failed.
  if (marked.length === 0 && failed.length > 0) {
    throw new InboxActionRefused('Gmail could not mark these emails read. Try again.');
  }
  return { rowIds: marked, failed };
}

export async function undoInboxSenderRead(workspaceId: string, rowIds: readonly string[]) {
  const mailbox = mailboxOrRefuse(workspaceId);
  if (!inboxConnection(mailbox).canModify || !writer.canWrite(mailbox.connectionId, 'mark_unread')) {
    throw new InboxActionRefused(CANNOT.mark_read);
  }
  const undone: string[] = [];
  for (const id of rowIds) {
    const row = rowById(id);
    // Rows that were closed for another reason, or whose mail is gone from Gmail, are passed over
    // in silence.
    if (row?.mailboxId !== mailbox.id || row.stateReason !== 'owner_marked_read' || row.gmailGone) continue;
    const { outcome } = await writeWithReceipt(mailbox, row, 'mark_unread', [row.messageId]);
    // Whoever calls compares the list with what was asked: a row missing from it was not undone.
    if (outcome === 'done') undone.push(id);
  }
  return { rowIds: undone };
}

/** The mail that the archiving of a line has taken out of the inbox, as far as nothing has happened to it since. */
export async function undoInboxArchive(workspaceId: string, rowId: string): Promise<void> {
  const mailbox = mailboxOrRefuse(workspaceId);
  const row = rowById(rowId);
  // Gives the time of the archiving if that is the last thing on record for the mail. A later
  // receipt, a write that is not done or a mail gone from Gmail gives undefined, and so rules out
  // the undo.
  const archivedAt = (it: InboxRow) => {
    const last = parseReceipts(it.actionReceiptsJson).at(-1);
    return last?.action === 'archive' && last.state === 'done' && !it.gmailGone ? last.at : undefined;
  };
  const at = row?.mailboxId === mailbox.id && archivedAt(row);
  if (!row || !at) throw new InboxActionRefused('This can’t be undone: the conversation has moved on.');
  if (!inboxConnection(mailbox).canModify || !writer.canWrite(mailbox.connectionId, 'unarchive'))
    throw new InboxActionRefused(CANNOT.archive);
  // One click stamps the mails it archives with one time, which serves as their group. If two
  // mails of a thread went at 10:00 and a third at 9:00, undoing the 10:00 row brings back the two
  // and leaves the third.
  const together = selectRows(ofThread(mailbox.id, row.threadId))
    .all()
    .filter((it) => archivedAt(it) === at)
    .map(({ messageId }) => messageId);
  const { outcome } = await writeWithReceipt(mailbox, row, 'unarchive', together);
  if (outcome !== 'done')
    throw new InboxActionRefused('Gmail did not put this email back. Look for it under All Mail.');
}
