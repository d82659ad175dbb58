/** The ledger follows Gmail: what was read, archived, deleted or answered there, and the tabs that the room reads. */
import { inArray, isNotNull, isNull, notInArray } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { findClaim } from '#main/email/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import {
  isLiveGmailState,
  normalizeInboxTabs,
  openReceipt,
  parseReceipts,
  type GmailState,
  type InboxReceiptAction,
} from '#shared/inbox/index.ts';
import { settleEchoed } from './receipts.ts';
import {
  asRead,
  clockStarted,
  comeBack,
  finished,
  fromSomeoneElse,
  gmailColumns,
  hasReason,
  inTransaction,
  isOpen,
  moveRow,
  ofMailbox,
  rowById,
  selectRows,
  setAside,
  storedGmail,
  storedLive,
  theRow,
  updateRows,
  type InboxMailbox,
  type InboxRow,
} from './rows.ts';
import { cardWorkOf, closeIfNotLive, ofThread, type MailboxKey } from './threads.ts';

/** `columns`: Gmail's state changed, and the row's did not. */
export type Observation = 'none' | 'columns' | 'closed' | 'reopened';

export function observeGmail(rowId: string, observed: GmailState, now = timestamp()): Observation {
  const row = rowById(rowId);
  if (!row) return 'none';
  const { unread, inInbox, gone } = storedGmail(row);
  if (unread === observed.unread && inInbox === observed.inInbox && gone === observed.gone) return 'none';

  const receipts = parseReceipts(row.actionReceiptsJson);
  const echoes = (action: InboxReceiptAction): boolean => {
    const receipt = openReceipt(receipts, action);
    if (receipt) receipt.echoedAt = now;
    return Boolean(receipt);
  };
  // Tavrin's own writes count as made already. Their receipts decide what becomes of the row.
  const base = { unread, inInbox, gone };
  if (unread !== observed.unread && echoes(observed.unread ? 'mark_unread' : 'mark_read')) {
    base.unread = observed.unread;
  }
  if (inInbox !== observed.inInbox && echoes(observed.inInbox ? 'unarchive' : 'archive')) {
    base.inInbox = observed.inInbox;
  }
  const wasLive = isLiveGmailState(base);
  const isLive = isLiveGmailState(observed);
  const isDone = row.state === 'done';

  return inTransaction(() => {
    const columns = { ...gmailColumns(observed), actionReceiptsJson: receipts };
    // Undefined leaves the clock as it is.
    const handledAt = isLive ? null : wasLive && isDone ? clockStarted(now) : undefined;
    updateRows(theRow(rowId), { ...columns, handledAt }, now);
    if (wasLive && !isLive) closeIfNotLive({ ...row, ...columns }, now);
    if (!wasLive && isLive && isDone && row.stateReason !== 'tab_excluded') {
      moveRow(asRead(row), { nextAttemptAt: null, ...comeBack(row, now) }, now);
    }
    settleEchoed(rowId, now);

    if (isDone === (rowById(rowId)?.state === 'done')) return 'columns';
    return isDone ? 'reopened' : 'closed';
  });
}

/** Gmail no longer has the message. */
export function observeDeleted(rowId: string, now = timestamp()): Observation {
  const row = rowById(rowId);
  return row ? observeGmail(rowId, { ...storedGmail(row), gone: 'deleted' }, now) : 'none';
}

/** A reply that the owner wrote in Gmail closes the thread's card rows. Answers how many. */
export function observeSent(
  mailbox: InboxMailbox,
  sent: { id: string; threadId: string },
  now = timestamp(),
): number {
  const rows = selectRows(ofThread(mailbox.id, sent.threadId)).all();
  const cards = rows.filter((row) => row.display === 'card' && cardWorkOf(row) !== 'in_flight');
  if (cards.length === 0) return 0;
  const claim = findClaim(mailbox.workspaceId, { messageId: sent.id, account: mailbox.account });
  if (claim?.ownerKind === 'tavrin_outbound') return 0;

  const thread = rows.map(({ id, actionReceiptsJson }) => ({
    id,
    receipts: parseReceipts(actionReceiptsJson),
  }));
  if (thread.some(({ receipts }) => receipts.some(({ sentMessageId }) => sentMessageId === sent.id)))
    return 0;
  let isOwnSend = false;
  for (const { id, receipts } of thread) {
    const receipt = openReceipt(receipts, 'send');
    if (!receipt) continue;
    isOwnSend = true;
    receipt.echoedAt = now;
    updateRows(theRow(id), { actionReceiptsJson: receipts }, now);
    settleEchoed(id, now);
  }
  if (isOwnSend) return 0;
  return cards.filter((row) => moveRow(asRead(row), finished('replied_in_gmail', now), now)).length;
}

/** By the facts that were stored with its text. */
const tabOfRow = (row: InboxRow): GmailTab | undefined => normalizeInboxTabs(row.factsJson?.categories)[0];

export interface TabsApplied {
  excluded: number;
  restored: number;
  /** The cards of the rows that moved, which the caller brings in step. */
  cardIds: string[];
}

/** Takes the mail of tabs that the room does not read off Work, and brings back that of the tabs it reads. */
export function applyTabsToRows(
  mailbox: MailboxKey,
  tabs: readonly GmailTab[],
  now = timestamp(),
): TabsApplied {
  const here = ofMailbox(mailbox.id);
  return inTransaction(() => {
    for (const row of selectRows(here, isNull(messages.gmailTab), isNotNull(messages.factsJson)).all()) {
      const gmailTab = tabOfRow(row);
      if (gmailTab) updateRows(theRow(row.id), { gmailTab }, now);
    }
    const inOtherTab = notInArray(messages.gmailTab, [...tabs]);
    const excluded = selectRows(here, isOpen, inOtherTab, fromSomeoneElse(mailbox.account))
      .all()
      .filter((row) => !cardWorkOf(row) && moveRow(asRead(row), setAside('tab_excluded'), now));
    const restored = selectRows(
      here,
      inArray(messages.gmailTab, [...tabs]),
      hasReason('tab_excluded'),
      storedLive,
    )
      .all()
      .filter((row) => moveRow(asRead(row), comeBack(row, now), now));
    const cardIds = new Set([...excluded, ...restored].flatMap(({ resultId }) => resultId ?? []));
    return { excluded: excluded.length, restored: restored.length, cardIds: [...cardIds] };
  });
}
