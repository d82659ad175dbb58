/** One pass that brings the ledger in step with Gmail. It touches no card: the caller aligns those afterwards. */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  gmailStateFromLabels,
  INBOX_HISTORY_PAGES_PER_RUN,
  INBOX_RECONCILE_INTERVAL_MS,
  isLiveGmailState,
} from '#shared/inbox/index.ts';
import { coverageStart } from '../ledger/mailboxes.ts';
import {
  isNoteToSelf,
  messageGetsRow,
  mightBeNoteToSelf,
  receivedAtOf,
  type MessageRef,
} from '../ledger/messageRules.ts';
import { applyTabsToRows, observeDeleted, observeGmail, observeSent } from '../ledger/observations.ts';
import { sweepUnshieldedRows } from '../ledger/receipts.ts';
import { later, rowsByMessageIds } from '../ledger/rows.ts';
import { tally, write, writeMailbox, type SyncContext } from './context.ts';
import { bootstrap, reviewChosenTabs } from './coverage.ts';
import { readMetadata, retryUnreadable, storeReadings } from './intake.ts';
import { idsOf } from './listing.ts';
import { placeByPrimary, reconcile, recover } from './repairs.ts';
import type { InboxHistoryPage } from './transport.ts';

const log = createLogger('inbox');

/** The context's worker must hold the sync lease. After a failure, what was stored stays, and a replay is harmless. */
export async function syncMailbox(sync: SyncContext): Promise<void> {
  // A stored cursor lets the pass read just what changed since. Without one there is nothing to
  // continue from, so `bootstrap` builds the ledger first.
  if (sync.mailbox.historyCursor) {
    await pageHistory(sync, sync.mailbox.historyCursor);
    await reviewChosenTabs(sync);
  } else {
    await bootstrap(sync);
  }
  const { lastReconcileAt } = sync.mailbox;
  // A mailbox that was never reconciled is due at once. Otherwise it is due as soon as the last
  // time plus the interval is not after now, so the exact moment counts as due.
  if (!lastReconcileAt || later(lastReconcileAt, INBOX_RECONCILE_INTERVAL_MS) <= timestamp())
    await reconcile(sync);
  await retryUnreadable(sync);
  sync.counts.closed += sweepUnshieldedRows(sync.mailbox.id);
  await placeByPrimary(sync);
  // Comes last, so that rows stored or repaired by the steps above get their tabs in the same
  // pass.
  write(sync, (now) => applyTabsToRows(sync.mailbox, sync.tabs, now));
}

/**
 * Each request repeats the starting cursor, and just the page token moves on. The loop ends at the
 * last page, at an expired cursor or at the page limit; the latter two hand over to `recover`.
 */
async function pageHistory(sync: SyncContext, cursor: string): Promise<void> {
  let pageToken: string | undefined;
  for (let pages = 0; pages < INBOX_HISTORY_PAGES_PER_RUN; pages++) {
    const page = await sync.transport.history(sync.mailbox.connectionId, cursor, pageToken);
    // Checked before `takePage`, so an expired answer is never stored as if it were an ordinary
    // page. Pages taken earlier in the loop stay in the ledger.
    if (page.expired) return recover(sync);
    await takePage(sync, page, cursor);
    pageToken = page.nextPageToken;
    if (!pageToken) return;
  }
  // Reached when the last permitted page still names a next one. `takePage` has not moved the
  // cursor by then, so without the recovery a later run would begin at the same place and meet the
  // same backlog.
  log.warn(
    { mailboxId: sync.mailbox.id },
    'Inbox ledger history backlog is longer than one run; recovering from a fresh baseline',
  );
  await recover(sync);
}

/** All of a page lands in one transaction, and with the last page the cursor. */
async function takePage(sync: SyncContext, page: InboxHistoryPage, cursor: string): Promise<void> {
  const { mailbox, counts } = sync;
  // A deletion wins over anything else the page says of a message. One that was both added and
  // deleted is neither fetched nor stored.
  const deleted = new Set(idsOf(page.deleted ?? []));
  const added = (page.messages ?? []).filter(({ id }) => !deleted.has(id));
  const changed = (page.labelChanged ?? []).filter(({ id }) => !deleted.has(id));
  const addedIds = new Set(idsOf(added));
  const allIds = [...deleted, ...addedIds, ...idsOf(changed)];
  const known = rowsByMessageIds(mailbox.id, allIds);

  // A message without a row can also enter the ledger through a label change, for instance when
  // old mail is marked unread again.
  const becameLive = changed.filter(({ labels }) => isLiveGmailState(gmailStateFromLabels(labels)));
  const wanted = [...added, ...becameLive].filter(
    ({ id, labels }) => !known.has(id) && messageGetsRow(labels),
  );
  // Gmail is asked before the transaction opens. The callback of `write` is synchronous, so
  // nothing in it can wait for an answer.
  const readings = await readMetadata(sync, idsOf(wanted));

  // Old mail that was marked unread again stays out until the owner asks for mail that old.
  const isLateAndOld = ({ id }: MessageRef): boolean => {
    // The age check spares messages that this page lists as added. With coverage from 1 March,
    // mail of 10 February that turns up through a label change is left out, but passes if it is
    // among the added. Without a reading the date is unknown, and the message goes on to
    // `storeReadings`.
    const meta = readings.metas.get(id);
    const receivedAt = meta && !addedIds.has(id) ? receivedAtOf(meta) : null;
    return receivedAt !== null && receivedAt < coverageStart(mailbox);
  };
  // Labels settle most cases. Where they could also mean a note to self, the headers decide, and
  // without a reading the message does not count as a reply, so it closes nothing.
  const isReply = ({ id, labels }: MessageRef): boolean => {
    if (!mightBeNoteToSelf(labels)) return labels.includes('SENT');
    const meta = readings.metas.get(id);
    return meta ? !isNoteToSelf(meta, mailbox.account) : false;
  };

  write(sync, (at) => {
    for (const { id, labels } of changed) {
      const row = known.get(id);
      if (row) tally(sync, observeGmail(row.id, gmailStateFromLabels(labels), at));
    }
    for (const id of deleted) {
      const row = known.get(id);
      if (row) tally(sync, observeDeleted(row.id, at));
    }
    storeReadings(
      sync,
      wanted.filter((ref) => !isLateAndOld(ref)),
      readings,
      { reason: 'synced', at },
    );
    // Follows `storeReadings`, so mail stored from this same page is already in the ledger when a
    // reply is observed.
    for (const sent of added.filter(isReply)) {
      counts.closed += observeSent(mailbox, sent, at);
      sync.repliedThreads.add(sent.threadId);
    }
    // Earlier pages commit without the cursor. If page 2 of 3 fails, the next run starts from the
    // old cursor and sees page 1 again, instead of skipping pages 2 and 3. An answer without a
    // history id keeps the present cursor but still renews `lastSyncAt`.
    if (!page.nextPageToken) writeMailbox(sync, { historyCursor: page.historyId ?? cursor, lastSyncAt: at });
  });
}
