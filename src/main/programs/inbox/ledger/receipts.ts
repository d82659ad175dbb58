/** Every write to Gmail is recorded on its rows before it is made, and settled after. */
import { like, not, sql } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import {
  INBOX_UNSUBSCRIBED_SHOWN_MS,
  inboxActionReceiptSchema,
  isLiveGmailState,
  latestDoneUnsubscribe,
  openReceipt,
  parseReceipts,
  RECEIPT_ERROR_CHARS,
  shielded,
  type InboxActionReceipt,
  type InboxReceiptAction,
  type InboxStateReason,
  type UnsubscribeDone,
} from '#shared/inbox/index.ts';
import { activeMailbox } from './mailboxes.ts';
import {
  asRead,
  clockStarted,
  comeBack,
  finished,
  inTransaction,
  isOpen,
  later,
  moveRow,
  ofMailbox,
  rowById,
  rowsByMessageIds,
  selectRows,
  setAside,
  shownAs,
  storedGmail,
  storedLive,
  theRow,
  updateRows,
  type InboxRow,
} from './rows.ts';
import { closeIfNotLive } from './threads.ts';

type GmailChange = Partial<Pick<InboxRow, 'gmailUnread' | 'gmailInInbox'>>;

const GMAIL_CHANGES: Record<InboxReceiptAction, GmailChange> = {
  mark_read: { gmailUnread: false },
  mark_unread: { gmailUnread: true },
  archive: { gmailInInbox: false },
  unarchive: { gmailInInbox: true },
  unsubscribe: {},
  send: {},
};

/** The reason with which a write that succeeded closes its rows. */
export function ownerReasonOf({
  action,
  origin,
}: Pick<InboxActionReceipt, 'action' | 'origin'>): InboxStateReason | undefined {
  const reasons = {
    mark_read: origin === 'handled' ? 'handled' : 'owner_marked_read',
    mark_unread: undefined,
    archive: 'owner_archived',
    unarchive: undefined,
    unsubscribe: 'owner_unsubscribed',
    send: 'sent',
  } as const;
  return reasons[action];
}

/** The undo of a write that closed a row. */
const bringsBack = (action: InboxReceiptAction): boolean =>
  action === 'mark_unread' || action === 'unarchive';

// Spares parsing every row's receipts. The first is written as its index is.
const mayBeExecuting = sql`${messages.actionReceiptsJson} LIKE '%"executing"%'`;
const mayBeUnsubscribed = like(messages.actionReceiptsJson, '%"unsubscribe"%');

export function inboxRowsFor(workspaceId: string, messageIds: readonly string[]): InboxRow[] {
  const mailbox = activeMailbox(workspaceId);
  return mailbox ? [...rowsByMessageIds(mailbox.id, messageIds).values()] : [];
}

/** Answers how many of the messages have a row. The write goes ahead for the others all the same. */
export function recordInboxReceipt(
  workspaceId: string,
  messageIds: readonly string[],
  action: InboxReceiptAction,
  origin: InboxActionReceipt['origin'],
  now = timestamp(),
): number {
  const receipt = inboxActionReceiptSchema.parse({ action, origin, state: 'executing', at: now });
  return inTransaction(() => {
    const rows = inboxRowsFor(workspaceId, messageIds);
    for (const row of rows) {
      const actionReceiptsJson = [...parseReceipts(row.actionReceiptsJson), receipt];
      updateRows(theRow(row.id), { actionReceiptsJson }, now);
    }
    return rows.length;
  });
}

export interface Settlement {
  sentMessageId?: string | null;
  unsubscribe?: UnsubscribeDone | null;
  error?: string | null;
  /** Closes the rows, if the write is done. */
  ownerReason?: InboxStateReason;
}

export function settleInboxReceipt(
  workspaceId: string,
  messageIds: readonly string[],
  action: InboxReceiptAction,
  outcome: 'done' | 'failed' | 'unconfirmed',
  { sentMessageId, unsubscribe, error, ownerReason }: Settlement = {},
  now = timestamp(),
): void {
  inTransaction(() => {
    const settled = inboxRowsFor(workspaceId, messageIds).flatMap((row) => {
      const receipts = parseReceipts(row.actionReceiptsJson);
      const receipt = openReceipt(receipts, action);
      if (!receipt) return [];
      receipt.state = outcome;
      receipt.settledAt = outcome === 'unconfirmed' ? null : now;
      receipt.sentMessageId = sentMessageId ?? receipt.sentMessageId;
      receipt.unsubscribe = unsubscribe ?? receipt.unsubscribe;
      receipt.error = error?.slice(0, RECEIPT_ERROR_CHARS) ?? receipt.error;
      // After its echo, sync knows better: the owner may have changed it back in Gmail since.
      const change = outcome === 'done' && !receipt.echoedAt ? GMAIL_CHANGES[action] : {};
      updateRows(theRow(row.id), { ...change, actionReceiptsJson: receipts }, now);
      return { rowId: row.id, receipt };
    });
    // Only now, since closing one row of a thread looks at the others.
    for (const { rowId, receipt } of settled) {
      if (outcome === 'unconfirmed') settleEchoed(rowId, now);
      else if (outcome === 'done') followWrite(rowId, action, ownerReason, now);
      else if (receipt.echoedAt && bringsBack(action)) followWrite(rowId, action, undefined, now);
      const row = outcome === 'done' ? undefined : rowById(rowId);
      if (row) closeUnshielded(row, now);
    }
  });
}

/** Moves a row as a write that Gmail carried out demands. */
function followWrite(
  rowId: string,
  action: InboxReceiptAction,
  ownerReason: InboxStateReason | undefined,
  now: string,
): void {
  const row = rowById(rowId);
  if (!row) return;
  const isLive = isLiveGmailState(storedGmail(row));
  if (row.state === 'done') {
    // An older mail of the conversation goes on waiting behind the newest.
    if (bringsBack(action) && isLive && row.stateReason !== 'newer_message')
      moveRow(asRead(row), comeBack(row, now), now);
    // An older mail of the conversation, which waited without a clock. Sync will see no change in it.
    if (!isLive && ownerReason !== 'owner_not_for_me')
      updateRows(theRow(rowId), { handledAt: clockStarted(now) }, now);
    return;
  }
  const wasChangedBack = isLive && (action === 'mark_read' || action === 'archive');
  if (!ownerReason || wasChangedBack) return;
  const end = ownerReason === 'owner_not_for_me' ? setAside(ownerReason) : finished(ownerReason, now);
  moveRow(asRead(row), end, now);
}

/** A write whose answer was lost, but which Gmail shows, is done. Nothing else would ever settle it. */
export function settleEchoed(rowId: string, now: string): void {
  const receipts = parseReceipts(rowById(rowId)?.actionReceiptsJson);
  const echoed = receipts.filter(({ state, echoedAt }) => state === 'unconfirmed' && echoedAt);
  if (echoed.length === 0) return;
  for (const receipt of echoed) Object.assign(receipt, { state: 'done', settledAt: now, error: null });
  updateRows(theRow(rowId), { actionReceiptsJson: receipts }, now);
  for (const receipt of echoed) followWrite(rowId, receipt.action, ownerReasonOf(receipt), now);
}

export const closeUnshielded = (row: InboxRow, now = timestamp()): boolean =>
  !shielded(parseReceipts(row.actionReceiptsJson)) && closeIfNotLive(row, now);

/** Closes what was kept open although it is not live, once its write or the owner's work has ended. */
export const sweepUnshieldedRows = (mailboxId: string, now = timestamp()): number =>
  inTransaction(
    () =>
      selectRows(ofMailbox(mailboxId), isOpen, not(storedLive))
        .all()
        .filter((row) => closeUnshielded(row, now)).length,
  );

/** Closes the lines that have shown "Unsubscribed" for long enough. */
export function settleUnsubscribedLines(mailboxId: string, now = timestamp()): number {
  const cutoff = later(now, -INBOX_UNSUBSCRIBED_SHOWN_MS);
  const close = (row: InboxRow): boolean => {
    const settledAt = latestDoneUnsubscribe(parseReceipts(row.actionReceiptsJson))?.settledAt;
    // A line that was placed again since is there for another reason.
    if (!settledAt || settledAt > cutoff || row.stateChangedAt > settledAt) return false;
    return moveRow(asRead(row), finished('owner_unsubscribed', settledAt), now);
  };
  const lines = selectRows(ofMailbox(mailboxId), shownAs('line'), mayBeUnsubscribed);
  return inTransaction(() => lines.all().filter(close).length);
}

/** At start-up, before any write: nobody saw how those ended that were under way when Tavrin stopped. */
export function recoverExecutingReceipts(now = timestamp()): number {
  const recover = (row: InboxRow): boolean => {
    const receipts = parseReceipts(row.actionReceiptsJson);
    const executing = receipts.filter(({ state }) => state === 'executing');
    if (executing.length === 0) return false;
    for (const receipt of executing) receipt.state = 'unconfirmed';
    updateRows(theRow(row.id), { actionReceiptsJson: receipts }, now);
    settleEchoed(row.id, now);
    return true;
  };
  return inTransaction(() => selectRows(mayBeExecuting).all().filter(recover).length);
}
