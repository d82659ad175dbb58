/** How far back the ledger reaches: the first run, another choice of tabs, and the owner's wish for older mail. */
import { timestamp } from '#main/db/index.ts';
import { INBOX_FIRST_RUN_LIMIT, INBOX_TABS_REVIEW_LIST_LIMIT, inboxTabsKey } from '#shared/inbox/index.ts';
import { coverageStart, reviewedTabsOf, type MailboxColumns } from '../ledger/mailboxes.ts';
import { sweepUnshieldedRows } from '../ledger/receipts.ts';
import { rowsByMessageIds } from '../ledger/rows.ts';
import { writeMailbox, type SyncContext } from './context.ts';
import {
  idsOf,
  listedFrom,
  listedUpTo,
  listUnread,
  listUntilUnlisted,
  oldestReceivedAt,
  storeListed,
  tabFilter,
} from './listing.ts';

/** Every choice of tabs keeps its own reach, so that going back to one does not review it again. */
function reached({ mailbox, tabs }: SyncContext, reach: string | null, newlyListed: number): MailboxColumns {
  const current = inboxTabsKey(tabs);
  return {
    backfillOldestAt: reach,
    reviewedTabs: { current, sets: { ...reviewedTabsOf(mailbox).sets, [current]: reach } },
    reviewedCount: mailbox.reviewedCount + newlyListed,
  };
}

/** The cursor is from before the listing, so the next history page replays whatever changed meanwhile. */
export async function bootstrap(sync: SyncContext): Promise<void> {
  const { id, connectionId } = sync.mailbox;
  const { messagesUnread } = await sync.transport.counts(connectionId, tabFilter(sync.tabs));
  writeMailbox(sync, {
    unreadAtFirstRun: messagesUnread,
    unreadInGmail: messagesUnread,
    unreadCountedAt: timestamp(),
  });

  const { refs } = await listUnread(sync, {}, INBOX_FIRST_RUN_LIMIT);
  await storeListed(sync, refs, 'first_run');
  const reach = oldestReceivedAt(id, refs);
  const current = inboxTabsKey(sync.tabs);
  const now = timestamp();
  writeMailbox(sync, {
    historyCursor: sync.baselineHistoryId,
    lastSyncAt: now,
    backfillOldestAt: reach,
    reviewedTabs: { current, sets: { [current]: reach } },
    lastReconcileAt: now,
    lastReconcileRepairs: 0,
    reviewedCount: refs.length,
  });
}

export async function reviewChosenTabs(sync: SyncContext): Promise<'same' | 'restored' | 'reviewed'> {
  const { mailbox } = sync;
  const key = inboxTabsKey(sync.tabs);
  const { current, sets } = reviewedTabsOf(mailbox);
  if (key === current) return 'same';

  const reach = sets[key];
  if (reach !== undefined) {
    const bounds = listedFrom(reach ?? mailbox.createdAt);
    const { refs } = await listUntilUnlisted(sync, INBOX_TABS_REVIEW_LIST_LIMIT, bounds);
    await storeListed(sync, refs, 'reconcile_repair');
    writeMailbox(sync, reached(sync, reach, 0));
    return 'restored';
  }
  const { refs, unlisted } = await listUntilUnlisted(sync, INBOX_FIRST_RUN_LIMIT);
  await storeListed(sync, refs, 'backfill');
  writeMailbox(sync, reached(sync, oldestReceivedAt(mailbox.id, refs) ?? mailbox.backfillOldestAt, unlisted));
  return 'reviewed';
}

/** "Review the next 200". A first run, or that of a new choice of tabs, is answer enough. */
export async function backfillMailbox(sync: SyncContext): Promise<void> {
  if (!sync.mailbox.historyCursor) await bootstrap(sync);
  else if ((await reviewChosenTabs(sync)) !== 'reviewed') await reviewOlder(sync);
  sync.counts.closed += sweepUnshieldedRows(sync.mailbox.id);
}

async function reviewOlder(sync: SyncContext): Promise<void> {
  const { id, backfillOldestAt } = sync.mailbox;
  const start = coverageStart(sync.mailbox);
  const { refs } = await listUnread(sync, listedUpTo(start), INBOX_FIRST_RUN_LIMIT);
  const unlisted = refs.length - rowsByMessageIds(id, idsOf(refs)).size;
  await storeListed(sync, refs, 'backfill');
  const oldest = oldestReceivedAt(id, refs);
  writeMailbox(sync, reached(sync, oldest && oldest < start ? oldest : backfillOldestAt, unlisted));
}
