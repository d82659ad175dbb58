/** A mailbox with rows in any state, made by the ledger's own operations and without Gmail. */
import { timestamp } from '#main/db/index.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { generateId } from '#shared/ids.ts';
import { gmailStateFromLabels, parseReceipts, type InboxTriageAnswer } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { programWorkRankingSignalsSchema } from '#shared/rooms/reviews/rankingSignals.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import { OWNER } from '#tests/support/standIns/gmail/mailbox.ts';
import { storeRow } from './arrivals.ts';
import { openMailbox } from './mailboxes.ts';
import type { MessageMetadata } from './messageRules.ts';
import { observeGmail } from './observations.ts';
import { placeAsCard, placeAsLine } from './placement.ts';
import { rowById, type InboxRow } from './rows.ts';
import { leaseTriageRow, storeTriageAnswer } from './triageRows.ts';

/**
 * Makes ledger rows for tests by the steps a real mail takes: metadata is stored as a row, the row
 * is leased and answered, and then placed as a line or a card. Each helper builds on the one
 * before, so a test can stop at the state it needs. A row in hand is a snapshot that later
 * operations do not change, which is why the helpers read it again before they return it. All of
 * them work in one workspace and, by default, one account.
 */
export const WORKSPACE = 'default';
export const UNREAD = ['INBOX', 'UNREAD'];

/** A time of one day in the past, such as '09:30'. */
export const at = (time: string): string => timestamp(Date.parse(`2026-03-02T${time}:00Z`));

/** The Inbox room's mailbox, for the account and the connection of `useGmail()`. */
export const theMailbox = (account = OWNER) =>
  openMailbox({
    workspaceId: WORKSPACE,
    programId: INBOX_PROGRAM_ID,
    connectionId: GMAIL_CONNECTION,
    account,
  });

/**
 * Everything may be left out. Two mails with the same `threadId` make a thread, in which the newer
 * can supersede the older.
 */
export interface MailOptions {
  id?: string;
  threadId?: string;
  from?: string;
  to?: string;
  subject?: string;
  labels?: string[];
  receivedAt?: string;
}

/**
 * `id` has to stand before `threadId`, whose default is taken from it: a mail without a thread is
 * a thread of its own.
 */
export function metaOf({
  id = generateId(),
  threadId = id,
  labels = UNREAD,
  ...mail
}: MailOptions = {}): MessageMetadata {
  const {
    from = 'Ana Ruiz <ana@mill.example>',
    to = OWNER,
    subject = 'Flour order',
    receivedAt = at('09:00'),
  } = mail;
  const headers = Object.entries({
    From: from,
    To: to,
    Subject: subject,
    'Message-ID': `<${id}@mail.example>`,
  });
  // The date is text in milliseconds, as Gmail gives it: the default of 09:00 becomes
  // '1772442000000'.
  return {
    id,
    threadId,
    labels,
    internalDate: String(Date.parse(receivedAt)),
    headers: headers.map(([name, value]) => ({ name, value })),
  };
}

/**
 * The given fields come last and replace the defaults whole; `actions`, for instance, is not
 * merged.
 */
export const answerOf = (fields: Partial<InboxTriageAnswer> = {}): InboxTriageAnswer => ({
  category: 'reply_needed',
  signals: programWorkRankingSignalsSchema.parse({}),
  title: 'Confirm the flour order',
  summary: 'Ana asks whether Friday suits for the delivery.',
  confidence: 0.9,
  actions: [],
  ...fields,
});

/** The row as it is stored now. */
export function fresh(row: Pick<InboxRow, 'id'> | string | null): InboxRow {
  // A null passes through to the error below. That is what a test meets when it adds a message id
  // twice, because `storeRow` answers null for the second.
  const stored = row && rowById(typeof row === 'string' ? row : row.id);
  if (!stored) throw new Error('No such row');
  return stored;
}

/** It reads like 'on_work card placed' or 'done read_in_gmail'. */
export function standing(row: Parameters<typeof fresh>[0]): string {
  // A row without a display, such as one that is done on arrival, leaves no gap in the text.
  const { state, display, stateReason } = fresh(row);
  return [state, display, stateReason].filter(Boolean).join(' ');
}

export const receiptsOf = (row: InboxRow) => parseReceipts(fresh(row).actionReceiptsJson);

/** Sync sees the mail with these labels. */
export const seenWith = (row: InboxRow, labels: string[], now?: string) =>
  observeGmail(row.id, gmailStateFromLabels(labels), now);

/**
 * The labels decide where the row lands: the default ones make it new, while a mail outside the
 * inbox is done at once.
 */
export const addRow = (mail?: MailOptions): InboxRow =>
  fresh(storeRow({ mailbox: theMailbox(), meta: metaOf(mail), reason: 'synced' }));

export function sortRow(row: InboxRow, answer?: Partial<InboxTriageAnswer>): InboxRow {
  // The lease and the answer must carry the same worker name, and the lease comes first.
  leaseTriageRow(row.id, 'fixture');
  storeTriageAnswer(row.id, 'fixture', answerOf(answer), { model: 'model', promptVersion: 1 });
  return fresh(row);
}

export function addLine(mail?: MailOptions, answer?: Partial<InboxTriageAnswer>): InboxRow {
  // Informational suits a line, but a category in `answer` overrides it; the row is placed as a
  // line either way.
  const row = sortRow(addRow(mail), { category: 'informational', ...answer });
  placeAsLine(row.id, { reason: 'placed' });
  return fresh(row);
}

/** With a card of its own, whose id is the row's `resultId`. */
export function addCardRow(mail?: MailOptions, card: Partial<RoomResult> = {}): InboxRow {
  const row = sortRow(addRow(mail));
  // The card has to exist before the row is placed, since placing needs its id. Fields in `card`
  // can replace the session too.
  const cardId = addCard(WORKSPACE, INBOX_PROGRAM_ID, { sessionId: 'inbox-chat', ...card });
  placeAsCard({ mailbox: theMailbox(), row, cardId, reason: 'placed' });
  return fresh(row);
}
