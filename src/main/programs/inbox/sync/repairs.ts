/** What keeps the ledger right where Gmail's history is not enough: it expires, misses changes and knows no tabs. */
import { and, asc, desc, gte, sql, type SQL } from 'drizzle-orm';
import { getDb, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  gmailStateFromLabels,
  INBOX_RECONCILE_LIMIT,
  INBOX_RECOVERY_LIMIT,
  INBOX_RECOVERY_OVERLAP_MS,
  INBOX_RECOVERY_RECHECK_LIMIT,
  INBOX_TABS_REVIEW_LIST_LIMIT,
  inboxTabOfLabels,
  PLACE_REREADS_PER_RUN,
  readsEveryTab,
} from '#shared/inbox/index.ts';
import { coverageStart } from '../ledger/mailboxes.ts';
import { observeDeleted, observeGmail } from '../ledger/observations.ts';
import {
  type InboxRow,
  inChunks,
  isOpen,
  later,
  ofMailbox,
  storedLive,
  theRow,
  updateRows,
} from '../ledger/rows.ts';
import { tally, write, writeMailbox, type SyncContext } from './context.ts';
import { MESSAGES_PER_WRITE, readMetadata } from './intake.ts';
import { idsOf, listedFrom, listUnread, oldestReceivedAt, storeListed } from './listing.ts';

const log = createLogger('inbox');

/** Gmail's search may not know of newer mail yet. */
const SEARCH_LAG_MS = 60_000;

/** Asks Gmail how these rows stand. Answers how many had changed. */
async function reread(
  sync: SyncContext,
  targets: readonly LiveRow[],
  { withTab = false } = {},
): Promise<number> {
  let changes = 0;
  for (const rows of inChunks(targets, MESSAGES_PER_WRITE)) {
    const { metas } = await readMetadata(
      sync,
      rows.map(({ messageId }) => messageId),
    );
    write(sync, (now) => {
      for (const { id, messageId } of rows) {
        const meta = metas.get(messageId);
        if (meta === undefined) continue;
        if (meta && withTab) updateRows(theRow(id), { gmailTab: inboxTabOfLabels(meta.labels) }, now);
        const outcome = meta
          ? observeGmail(id, gmailStateFromLabels(meta.labels), now)
          : observeDeleted(id, now);
        changes += tally(sync, outcome);
      }
    });
  }
  return changes;
}

/** Starts history afresh. The cursor moves only once what it skips has been listed. */
export async function recover(sync: SyncContext): Promise<void> {
  const { mailbox } = sync;
  sync.counts.recovered++;
  const overlap = later(mailbox.lastSyncAt ?? mailbox.createdAt, -INBOX_RECOVERY_OVERLAP_MS);
  const since = overlap > coverageStart(mailbox) ? overlap : coverageStart(mailbox);
  const { refs, more } = await listUnread(sync, listedFrom(since), INBOX_RECOVERY_LIMIT);
  await storeListed(sync, refs, 'recovered');
  await reread(sync, liveOpenRows(mailbox.id, INBOX_RECOVERY_RECHECK_LIMIT, new Set(idsOf(refs))));
  writeMailbox(sync, {
    historyCursor: sync.baselineHistoryId,
    lastSyncAt: timestamp(),
    notice: more ? 'Caught up on the newest 500 unread emails' : null,
    lastReconcileAt: null,
  });
  if (more) log.warn({ mailboxId: mailbox.id }, 'Inbox ledger recovery listed only the newest unread emails');
  await reconcile(sync);
}

/** Compares all the unread mail that the ledger covers with Gmail's list of it. */
export async function reconcile(sync: SyncContext): Promise<void> {
  const mailboxId = sync.mailbox.id;
  const { refs, more } = await listUnread(
    sync,
    listedFrom(coverageStart(sync.mailbox)),
    INBOX_RECONCILE_LIMIT,
  );
  const found = await storeListed(sync, refs, 'reconcile_repair');

  const listed = new Set(idsOf(refs));
  const drifted = storedLiveRows(mailboxId, more ? oldestReceivedAt(mailboxId, refs) : null).filter(
    ({ messageId, gmailTab }) => !listed.has(messageId) && (!gmailTab || sync.tabs.includes(gmailTab)),
  );
  const repairs = found + (await reread(sync, drifted));
  writeMailbox(sync, { lastReconcileAt: timestamp(), lastReconcileRepairs: repairs });
  sync.counts.repaired += repairs;
  if (repairs === 0) log.debug({ mailboxId }, 'Inbox ledger reconcile found nothing to repair');
  else log.info({ mailboxId, repairs }, 'Inbox ledger reconcile repaired rows the history cursor missed');
}

/** Gmail decides by itself what stands in Primary, whatever the labels say. The rows' tabs follow it. */
export async function placeByPrimary(sync: SyncContext): Promise<void> {
  if (readsEveryTab(sync.tabs)) return;
  const since = coverageStart(sync.mailbox);
  const knownToSearch = later(timestamp(), -SEARCH_LAG_MS);
  const { refs, more } = await listUnread(sync, listedFrom(since), INBOX_TABS_REVIEW_LIST_LIMIT, ['primary']);
  const inPrimary = new Set(idsOf(refs));
  const held = storedLiveRows(sync.mailbox.id, since).filter(({ gmailTab }) => gmailTab);

  write(sync, (now) => {
    for (const { id, messageId, gmailTab } of held) {
      if (gmailTab !== 'primary' && inPrimary.has(messageId))
        updateRows(theRow(id), { gmailTab: 'primary' }, now);
    }
  });
  if (more) return;
  const movedOut = held
    .filter(
      (row) => row.gmailTab === 'primary' && !inPrimary.has(row.messageId) && row.receivedAt < knownToSearch,
    )
    // Those whose labels say Primary all the same come up again, and must not keep the others waiting.
    .toSorted((a, b) => a.updatedAt.localeCompare(b.updatedAt));
  await reread(sync, movedOut.slice(0, PLACE_REREADS_PER_RUN), { withTab: true });
}

/** The rows that the ledger takes for unread inbox mail, as far as sync needs them to compare with Gmail. */
type LiveRow = Pick<InboxRow, 'id' | 'messageId' | 'gmailTab' | 'receivedAt' | 'updatedAt'>;

function selectLive(mailboxId: string, condition: SQL | undefined) {
  const { id, messageId, gmailTab, receivedAt, updatedAt } = messages;
  return getDb()
    .select({ id, messageId, gmailTab, receivedAt, updatedAt })
    .from(messages)
    .where(and(ofMailbox(mailboxId), storedLive, condition));
}

/** Cards first, then newest first. `excluding` holds message ids. */
const liveOpenRows = (mailboxId: string, limit: number, excluding: ReadonlySet<string>): LiveRow[] =>
  selectLive(mailboxId, isOpen)
    .orderBy(desc(sql`${messages.display} IS 'card'`), desc(messages.receivedAt))
    .all()
    .filter(({ messageId }) => !excluding.has(messageId))
    .slice(0, limit);

/** In whatever state, oldest first. */
const storedLiveRows = (mailboxId: string, since: string | null = null): LiveRow[] =>
  selectLive(mailboxId, since ? gte(messages.receivedAt, since) : undefined)
    .orderBy(asc(messages.receivedAt))
    .all();
