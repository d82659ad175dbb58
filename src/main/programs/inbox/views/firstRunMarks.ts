/** What a check notes on the mailbox for the account of its first run. */
import { and, count, eq, sql, type SQL } from 'drizzle-orm';
import { getDb, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { activeMailbox, updateMailbox } from '../ledger/mailboxes.ts';
import { hasReason, inState, ofMailbox, storedLive } from '../ledger/rows.ts';
import { tabFilter } from '../sync/listing.ts';
import { inboxReadTabs } from '../sync/readTabs.ts';
import type { InboxTransport } from '../sync/transport.ts';

const log = createLogger('inbox');

const liveRows = (mailboxId: string, which: SQL | undefined): number =>
  getDb()
    .select({ rows: count() })
    .from(messages)
    .where(and(ofMailbox(mailboxId), which, storedLive))
    .get()?.rows ?? 0;

export const rowsWaitingToSort = (mailboxId: string): number => liveRows(mailboxId, inState('new'));

/** The plus keeps SQLite on the index of the live rows: nearly all mail of years is done. */
export const rowsJoined = (mailboxId: string): number =>
  liveRows(mailboxId, and(eq(sql`+${messages.state}`, 'done'), hasReason('newer_message')));

export function noteInboxFirstRunDone(workspaceId: string): void {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox?.lastTriageAt || mailbox.firstRunDoneAt || mailbox.unreadAtFirstRun === null) return;
  if (rowsWaitingToSort(mailbox.id) === 0) updateMailbox(mailbox.id, { firstRunDoneAt: timestamp() });
}

/** When Gmail does not answer, the last count stands. */
export async function refreshInboxUnreadCount(workspaceId: string, transport: InboxTransport): Promise<void> {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return;
  try {
    const { messagesUnread } = await transport.counts(
      mailbox.connectionId,
      tabFilter(inboxReadTabs(workspaceId)),
    );
    updateMailbox(mailbox.id, { unreadInGmail: messagesUnread, unreadCountedAt: timestamp() });
  } catch (err) {
    log.debug({ err, workspaceId }, 'Gmail did not give its unread count');
  }
}
