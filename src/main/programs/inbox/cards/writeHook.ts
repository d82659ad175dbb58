/** The Inbox's say before a card writes to Gmail. */
import { desc, isNotNull, ne } from 'drizzle-orm';
import { inboxMessages as messages } from '#main/db/index.ts';
import type { SourceWriteGuard, SourceWriteRequest } from '#main/rooms/definitions/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { inboxRowsFor, ownerReasonOf, recordInboxReceipt, settleInboxReceipt } from '../ledger/receipts.ts';
import { selectRows } from '../ledger/rows.ts';
import { ofThread } from '../ledger/threads.ts';
import { syncCardsFor } from './cardSync.ts';
import { inboxCard } from './roomCards.ts';

export const INBOX_NEWER_EMAIL_REFUSAL =
  'A newer email arrived in this conversation after this reply was drafted. Click Reply to bring it onto the card, then check your text against it.';

function newerEmailRefusal(workspaceId: string, cardId: string): string | null {
  const { draftFor, gmail } = inboxCard(workspaceId, cardId) ?? {};
  const mailbox = activeMailbox(workspaceId);
  if (!draftFor || !gmail || !mailbox) return null;
  // A draft may answer a mail that has no row. The send itself compares the thread with Gmail's.
  const [answered] = inboxRowsFor(workspaceId, [draftFor]);
  const newest = selectRows(
    ofThread(mailbox.id, gmail.threadId),
    isNotNull(messages.senderAddress),
    ne(messages.senderAddress, mailbox.account),
  )
    .orderBy(desc(messages.receivedAt))
    .all()
    .find(({ gmailGone }) => gmailGone !== 'deleted');
  return answered && newest && newest.receivedAt > answered.receivedAt ? INBOX_NEWER_EMAIL_REFUSAL : null;
}

export function inboxBeforeSourceWrite(write: SourceWriteRequest): SourceWriteGuard {
  const { workspaceId, cardId, action, messageIds } = write;
  const refuse = action === 'send' && newerEmailRefusal(workspaceId, cardId);
  if (refuse) return { refuse };
  const origin = action === 'send' ? 'send' : 'handled';
  recordInboxReceipt(workspaceId, messageIds, action, origin);
  return {
    settle(outcome, detail) {
      const ownerReason = ownerReasonOf({ action, origin });
      settleInboxReceipt(workspaceId, messageIds, action, outcome, { ...detail, ownerReason });
      // Closed from here, the card would refuse the completion that follows a write that is done.
      syncCardsFor(workspaceId, messageIds, outcome === 'done' ? cardId : undefined);
    },
  };
}
