/*
 * Runs one pass of the sync for tests and finds the row of a mail. `syncOnce` asks for the profile
 * before anything is listed, since its history id becomes the baseline of the context. The pass
 * then runs between taking and releasing the lease, and the context comes back so that tests can
 * look at its counts and its mailbox.
 */
import { INBOX_GMAIL_TABS } from '#shared/inbox/index.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import { theMailbox } from '../ledger/ledger.fixture.ts';
import { releaseSyncLease, takeSyncLease } from '../ledger/mailboxes.ts';
import { rowsByMessageIds } from '../ledger/rows.ts';
import { createSyncContext, type SyncContext } from './context.ts';
import { syncMailbox } from './syncMailbox.ts';
import { gmailInboxTransport, type InboxTransport } from './transport.ts';

interface PassOptions {
  tabs?: SyncContext['tabs'];
  /** In place of these operations of the real one. */
  transport?: Partial<InboxTransport>;
  pass?: (sync: SyncContext) => Promise<void>;
}

/** One pass under the lease against `useGmail()`, without the jobs around it. It throws what the pass throws. */
export async function syncOnce({
  tabs = INBOX_GMAIL_TABS,
  pass = syncMailbox,
  ...options
}: PassOptions = {}) {
  const transport = { ...gmailInboxTransport, ...options.transport };
  const { account, historyId } = await transport.profile(GMAIL_CONNECTION);
  const mailbox = theMailbox(account);
  const sync = createSyncContext({ mailbox, transport, worker: 'sync', baselineHistoryId: historyId, tabs });
  takeSyncLease(mailbox.id, sync.worker);
  try {
    await pass(sync);
    return sync;
  } finally {
    // Also after a pass that throws, so that a test can let one fail and start the next at once.
    releaseSyncLease(mailbox.id, sync.worker);
  }
}

export const rowOf = (mail: { id: string }) =>
  rowsByMessageIds(theMailbox().id, [mail.id]).get(mail.id) ?? null;
