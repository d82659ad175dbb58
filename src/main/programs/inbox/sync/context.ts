/** What the steps of one sync share, and the only way in which they write. */
import { timestamp } from '#main/db/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import { renewSyncLease, updateMailbox, type MailboxColumns } from '../ledger/mailboxes.ts';
import type { Observation } from '../ledger/observations.ts';
import { inTransaction, type InboxMailbox } from '../ledger/rows.ts';
import type { InboxTransport } from './transport.ts';

export const emptySyncCounts = () => ({
  metadataReads: 0,
  stored: 0,
  unreadable: 0,
  /** Placeholders whose message was read at last. */
  recoveredRows: 0,
  closed: 0,
  reopened: 0,
  /** Rows that stayed where they were while their Gmail state changed. */
  updated: 0,
  /** Recoveries from a fresh baseline. */
  recovered: 0,
  repaired: 0,
});
export type SyncCounts = ReturnType<typeof emptySyncCounts>;

export interface SyncContext {
  mailbox: InboxMailbox;
  transport: InboxTransport;
  /** Holds the mailbox's sync lease. */
  worker: string;
  /** Gmail's history id from before anything was listed. */
  baselineHistoryId: string;
  /** Those that the room reads. */
  tabs: readonly GmailTab[];
  counts: SyncCounts;
  /** Where a sent reply was seen. Whoever aligns the cards afterwards needs them, even if the sync failed. */
  repliedThreads: Set<string>;
}

export const createSyncContext = (given: Omit<SyncContext, 'counts' | 'repliedThreads'>): SyncContext => ({
  ...given,
  counts: emptySyncCounts(),
  repliedThreads: new Set(),
});

/** One transaction, which throws `LeaseLost` and writes nothing once another sync has taken over. */
export function write<Result>({ mailbox, worker }: SyncContext, work: (now: string) => Result): Result {
  const now = timestamp();
  return inTransaction(() => {
    renewSyncLease(mailbox.id, worker, now);
    return work(now);
  });
}

/** Later steps see the new columns too. */
export function writeMailbox(sync: SyncContext, columns: MailboxColumns): void {
  write(sync, (now) => updateMailbox(sync.mailbox.id, columns, now));
  sync.mailbox = { ...sync.mailbox, ...columns };
}

/** Answers 1 for an observation that changed something, else 0. */
export function tally({ counts }: SyncContext, outcome: Observation): number {
  if (outcome === 'none') return 0;
  counts[outcome === 'columns' ? 'updated' : outcome]++;
  return 1;
}
