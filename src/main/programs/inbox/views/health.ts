/** The ledger in numbers. The database counts, since it holds every mail that was ever seen. */
import { and, count as rowCount, gt, inArray, isNull, not, or, sql, type SQL } from 'drizzle-orm';
import { getDb, inboxMessages as messages } from '#main/db/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import { normalizeInboxTabs, type InboxHealth } from '#shared/inbox/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import {
  hasReason,
  inState,
  isOpen,
  ofMailbox,
  shownAs,
  storedLive,
  type InboxMailbox,
} from '../ledger/rows.ts';
import { count, counted, shortDate } from './words.ts';

/**
 * Conditions that are undefined drop out of the `and`, so callers can pass optional ones without a
 * check.
 */
const countRows = (...conditions: (SQL | undefined)[]): number =>
  getDb()
    .select({ rows: rowCount() })
    .from(messages)
    .where(and(...conditions))
    .get()?.rows ?? 0;

/**
 * A filtered count lets one query return several numbers over the same rows, instead of one query
 * for each.
 */
const those = (condition: SQL | undefined) => sql<number>`count(*) FILTER (WHERE ${condition})`;

function summarizeInboxLedger(mailbox: InboxMailbox): InboxHealth {
  const ours = ofMailbox(mailbox.id);
  const total = countRows(ours);
  // Counted by subtraction: with 1200 rows in total and 40 of them live, 1160 are read or
  // archived. The live rows are the ones counted directly.
  const readOrArchived = total - countRows(ours, storedLive);
  // All these numbers come from one pass over the open rows. Each filter also asks for
  // `storedLive`, because an open row need not be live in Gmail.
  const open = getDb()
    .select({
      onWork: those(storedLive),
      needYou: those(and(storedLive, shownAs('card'))),
      couldNotRead: those(and(storedLive, inState('failed'), hasReason('unreadable'))),
      unsorted: those(and(storedLive, inState('new'))),
      oldestUnsortedAt: sql<
        string | null
      >`min(${messages.receivedAt}) FILTER (WHERE ${and(storedLive, inState('new'))})`,
    })
    .from(messages)
    .where(and(ours, isOpen))
    .get() ?? { onWork: 0, needYou: 0, couldNotRead: 0, unsorted: 0, oldestUnsortedAt: null };
  // Only the sentence about unreadable mail is left out at zero; the other three are shown in any
  // case.
  const sentences = [
    `Since ${shortDate(mailbox.createdAt)}: ${counted(total, 'email')}.`,
    `On Work: ${count(open.onWork)} unread (${count(open.needYou)} need you).`,
    `${count(readOrArchived)} read or archived.`,
    open.couldNotRead > 0 && `${count(open.couldNotRead)} couldn’t be read.`,
  ];
  const { account, createdAt: since, lastSyncAt, lastReconcileAt, lastReconcileRepairs, notice } = mailbox;
  return {
    account,
    since,
    total,
    readOrArchived,
    ...open,
    lastSyncAt,
    lastReconcileAt,
    lastReconcileRepairs,
    paused: mailbox.pausedReason,
    notice,
    line: sentences.filter(Boolean).join(' '),
  };
}

export function inboxLedgerHealth(workspaceId: string): InboxHealth | null {
  const mailbox = activeMailbox(workspaceId);
  return mailbox ? summarizeInboxLedger(mailbox) : null;
}

/** How much of Gmail's unread count of these tabs the ledger holds, in whatever state. */
export function liveHeld({ id, unreadCountedAt }: InboxMailbox, tabs: readonly GmailTab[]): number {
  // The plus keeps SQLite on the index of the live rows.
  const tab = sql<GmailTab | null>`+${messages.gmailTab}`;
  // Stays null for a row with a known tab. Only a row without one brings its stored categories,
  // from which its tab is worked out below.
  const labels = sql<
    string | null
  >`CASE WHEN ${tab} IS NULL THEN ${messages.factsJson} ->> '$.categories' END`;
  // Takes rows whose tab is among those asked for, and rows with no tab, whose fate the filter
  // below decides. Grouping by labels means that each distinct label text is parsed once per
  // group, not once per mail.
  const groupsOf = (...conditions: SQL[]) =>
    getDb()
      .select({ labels, rows: rowCount() })
      .from(messages)
      .where(and(...conditions, or(isNull(tab), inArray(tab, [...tabs]))))
      .groupBy(labels)
      .all();
  // What the owner has dealt with since Gmail counted is still in that count, and is no older mail.
  const dealtWith = unreadCountedAt
    ? groupsOf(sql`+${messages.mailboxId} = ${id}`, gt(messages.handledAt, unreadCountedAt), not(storedLive))
    : [];
  // The two sets cannot overlap, as one needs `storedLive` and the other its opposite, so no mail
  // is counted twice. A group without labels counts as it is. One with labels counts when its
  // first recognised tab is wanted, and falls to primary when none is recognised.
  return [...groupsOf(ofMailbox(id), storedLive), ...dealtWith]
    .filter(
      (group) => !group.labels || tabs.includes(normalizeInboxTabs(JSON.parse(group.labels))[0] ?? 'primary'),
    )
    .reduce((sum, { rows }) => sum + rows, 0);
}
