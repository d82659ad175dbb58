/** How a message becomes a row, and what stands in for one that Gmail failed to give. */
import { asc, lte } from 'drizzle-orm';
import { getDb, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { emailHeader } from '#main/email/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import type { Sender } from '#shared/email/parseFromHeader.ts';
import { withoutControlCharacters } from '#shared/email/withoutControlCharacters.ts';
import { generateId } from '#shared/ids.ts';
import {
  closingReason,
  gmailStateFromLabels,
  INBOX_GMAIL_TABS,
  INBOX_MAX_ATTEMPTS,
  inboxTabOfLabels,
  isLiveGmailState,
  type InboxArrivalReason,
  type InboxRowState,
  type InboxStateReason,
} from '#shared/inbox/index.ts';
import {
  isNoteToSelf,
  receivedAtOf,
  rowWorthy,
  senderOf,
  type MessageMetadata,
  type MessageRef,
} from './messageRules.ts';
import { observeDeleted, observeGmail } from './observations.ts';
import {
  asLastError,
  gmailColumns,
  hasReason,
  inState,
  isPlaceholder,
  later,
  moveRow,
  NO_RETRY,
  ofMailbox,
  selectRows,
  theRow,
  updateRows,
  type InboxMailbox,
  type InboxRow,
} from './rows.ts';
import { newerOpenRow, supersedeOlder } from './threads.ts';

/** After the last, a placeholder is read again every hour, until Gmail gives the message or has it no more. */
const RETRY_MINUTES = [5, 15, 60];

const retryAt = (time: string, step: number): string =>
  later(time, (RETRY_MINUTES[Math.max(0, step)] ?? 60) * 60_000);

/** A stranger's words, which agents will read: one line, of a bounded length. */
const oneLine = (text: string | null, length: number): string | null =>
  withoutControlCharacters(text ?? '')
    .trim()
    .slice(0, length) || null;

const describe = (sender: Sender, subject: string | null) => ({
  senderAddress: oneLine(sender.address, 320)?.toLowerCase() ?? null,
  senderName: oneLine(sender.name, 200),
  subject: oneLine(subject, 500),
});

interface Arrival {
  mailbox: InboxMailbox;
  meta: MessageMetadata;
  reason: InboxArrivalReason;
  /** Says where else the mail is dealt with. */
  claimLabel?: string | null;
  at?: string;
  /** The tabs that the room reads. */
  tabs?: readonly GmailTab[];
  /** Where Gmail shows it, if that is not what its labels say. */
  gmailTab?: GmailTab;
}

/** The columns with which a message enters. Writes nothing. */
function arrive(
  { mailbox, meta, reason, claimLabel, tabs = INBOX_GMAIL_TABS, ...shown }: Arrival,
  now: string,
) {
  const gmail = gmailStateFromLabels(meta.labels);
  const isLive = isLiveGmailState(gmail);
  const gmailTab = shown.gmailTab ?? inboxTabOfLabels(meta.labels);
  const receivedAt = receivedAtOf(meta) ?? now;
  const isNote = isNoteToSelf(meta, mailbox.account);

  const enter = (): [InboxRowState, InboxStateReason] => {
    if (!isLive) return ['done', closingReason(gmail)];
    if (!isNote && !tabs.includes(gmailTab)) return ['done', 'tab_excluded'];
    if (claimLabel) return ['on_work', 'alias_mail'];
    if (!isNote && newerOpenRow(mailbox, meta.threadId, receivedAt)) return ['done', 'newer_message'];
    return ['new', reason];
  };
  const [state, stateReason] = enter();
  return {
    ...describe(senderOf(meta), emailHeader(meta, 'Subject')),
    ...gmailColumns(gmail),
    threadId: meta.threadId,
    rfcMessageId: oneLine(emailHeader(meta, 'Message-ID'), 998),
    receivedAt,
    gmailTab,
    state,
    stateReason,
    display: state === 'on_work' ? ('line' as const) : null,
    claimLabel: claimLabel ?? null,
    handledAt: isLive ? null : now,
  };
}

type NewRow = Omit<
  typeof messages.$inferInsert,
  'id' | 'mailboxId' | 'workspaceId' | 'programId' | 'stateChangedAt' | 'createdAt' | 'updatedAt'
>;

/** The new row's id; null when the message has a row already. */
function insertRow(mailbox: InboxMailbox, columns: NewRow, now: string): string | null {
  const { id: mailboxId, workspaceId, programId } = mailbox;
  const id = generateId();
  const times = { stateChangedAt: now, createdAt: now, updatedAt: now };
  const { changes } = getDb()
    .insert(messages)
    .values({ ...columns, ...times, id, mailboxId, workspaceId, programId })
    .onConflictDoNothing()
    .run();
  return changes > 0 ? id : null;
}

/** Within the caller's transaction. Null when the message has a row already. */
export function storeRow(input: Arrival): string | null {
  const { mailbox, meta, at = timestamp() } = input;
  const columns = arrive(input, at);
  const id = insertRow(mailbox, { ...columns, messageId: meta.id }, at);
  if (id && columns.state !== 'done') supersedeOlder(mailbox, columns, at);
  return id;
}

/** A placeholder, so that a message that could not be read leaves no gap. */
export function storeUnreadableRow(input: {
  mailbox: InboxMailbox;
  ref: MessageRef;
  error: string;
  attempts: number;
  at?: string;
}): string | null {
  const { mailbox, ref, error, attempts, at = timestamp() } = input;
  const gmail = gmailStateFromLabels(ref.labels);
  const standing = isLiveGmailState(gmail)
    ? ({ state: 'failed', stateReason: 'unreadable', nextAttemptAt: retryAt(at, 0) } as const)
    : ({ state: 'done', stateReason: closingReason(gmail), handledAt: at } as const);
  const known = { messageId: ref.id, threadId: ref.threadId, receivedAt: at, ...gmailColumns(gmail) };
  return insertRow(
    mailbox,
    { ...known, ...standing, fetchAttempts: attempts, lastError: asLastError(error) },
    at,
  );
}

/** For a card whose mail Gmail no longer has. */
export function storeGoneRow(input: {
  mailbox: InboxMailbox;
  messageId: string;
  threadId: string;
  sender: Sender;
  subject: string | null;
  receivedAt: string;
  at?: string;
}): string | null {
  const { mailbox, sender, subject, messageId, threadId, receivedAt, at = timestamp() } = input;
  const columns = {
    ...describe(sender, subject),
    ...gmailColumns({ unread: false, inInbox: false, gone: 'deleted' }),
    state: 'done',
    stateReason: 'deleted_in_gmail',
    handledAt: at,
  } as const;
  return insertRow(mailbox, { ...columns, messageId, threadId, receivedAt }, at);
}

const unreadable = [inState('failed'), hasReason('unreadable')];

export const dueUnreadableRows = (mailboxId: string, now: string, limit: number): InboxRow[] =>
  selectRows(ofMailbox(mailboxId), ...unreadable, lte(messages.nextAttemptAt, now))
    .orderBy(asc(messages.nextAttemptAt))
    .limit(limit)
    .all()
    .filter(isPlaceholder);

export function rescheduleUnreadableRow(row: InboxRow, error: string, at = timestamp()): void {
  const fetchAttempts = row.fetchAttempts + 1;
  const nextAttemptAt = retryAt(at, fetchAttempts - INBOX_MAX_ATTEMPTS);
  updateRows(
    theRow(row.id, inState('failed')),
    { fetchAttempts, nextAttemptAt, lastError: asLastError(error) },
    at,
  );
}

/** Gmail answered for a placeholder at last. `meta` is null when it has no such message. */
export function recoverUnreadableRow(
  input: Omit<Arrival, 'meta' | 'reason' | 'gmailTab'> & { row: InboxRow; meta: MessageMetadata | null },
): 'recovered' | 'closed' | 'kept' {
  const { mailbox, row, meta, at = timestamp() } = input;
  const stillUnreadable = theRow(row.id, ...unreadable);
  if (!selectRows(stillUnreadable).get()) return 'kept';
  if (!meta) return observeDeleted(row.id, at) === 'closed' ? 'closed' : 'kept';

  if (!rowWorthy(meta, mailbox.account)) {
    const gmail = gmailStateFromLabels(meta.labels);
    if (!isLiveGmailState(gmail)) return observeGmail(row.id, gmail, at) === 'closed' ? 'closed' : 'kept';
    const lastError = 'Gmail now says this is your own email to someone else, which is not listed on Work.';
    updateRows(stillUnreadable, { nextAttemptAt: null, lastError }, at);
    return 'kept';
  }

  const columns = arrive({ ...input, meta, reason: 'retry' }, at);
  moveRow(stillUnreadable, { ...columns, ...NO_RETRY, fetchAttempts: 0, triageAttempts: 0 }, at);
  if (columns.state === 'done') return 'closed';
  supersedeOlder(mailbox, columns, at);
  return 'recovered';
}
