/** A conversation is on Work once: its newest mail from someone else carries it, and the older ones wait. */
import { and, eq, gt, lt, ne, sql } from 'drizzle-orm';
import { feedItems, getDb, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { cardOwnerWorkNow } from '#main/rooms/cards/index.ts';
import { closingReason, isLiveGmailState } from '#shared/inbox/index.ts';
import { roomResultSchema } from '#shared/rooms/roomResult.ts';
import { inboxCardsOn } from '../common.ts';
import { mailboxById } from './mailboxes.ts';
import {
  asRead,
  comeBack,
  finished,
  fromSomeoneElse,
  hasReason,
  inConversation,
  inState,
  moveRow,
  ofMailbox,
  selectRows,
  setAside,
  storedGmail,
  storedLive,
  TRIAGED,
  type InboxMailbox,
  type InboxRow,
} from './rows.ts';

export type MailboxKey = Pick<InboxMailbox, 'id' | 'account'>;

/** What the owner has in progress on the row's card. It reads the whole card: ask only for a row about to close. */
export function cardWorkOf(row: InboxRow): 'in_flight' | 'edited' | null {
  if (row.state !== 'on_work' || row.display !== 'card' || !row.resultId) return null;
  const stored = getDb()
    .select({ payload: feedItems.payload })
    .from(feedItems)
    .where(eq(feedItems.id, row.resultId))
    .get();
  const card = roomResultSchema.safeParse(stored?.payload).data;
  return (card && cardOwnerWorkNow(row.workspaceId, row.resultId, card)) ?? null;
}

export const ofThread = (mailboxId: string, threadId: string) =>
  and(ofMailbox(mailboxId), eq(messages.threadId, threadId));

const ofOthers = (mailbox: MailboxKey, threadId: string) =>
  and(ofThread(mailbox.id, threadId), fromSomeoneElse(mailbox.account));

/** The plus keeps SQLite on the index of threads: by time it would read years of mail for each that arrives. */
const receivedAt = sql`+${messages.receivedAt}`;

export const newerOpenRow = (mailbox: MailboxKey, threadId: string, since: string): boolean =>
  Boolean(selectRows(ofOthers(mailbox, threadId), inConversation, gt(receivedAt, since)).get());

export const hasOtherCarrier = (mailbox: MailboxKey, row: InboxRow): boolean =>
  Boolean(selectRows(ofOthers(mailbox, row.threadId), inConversation, ne(messages.id, row.id)).get());

export const retireAsOlder = (row: InboxRow, now = timestamp()): boolean =>
  moveRow(asRead(row), setAside('newer_message'), now);

/** Retires what came before the newer row, but no card that the owner is working on. Answers how many. */
export function supersedeOlder(
  mailbox: MailboxKey,
  newer: Pick<InboxRow, 'threadId' | 'receivedAt' | 'senderAddress'>,
  now = timestamp(),
): number {
  if (newer.senderAddress === mailbox.account) return 0;
  return selectRows(ofOthers(mailbox, newer.threadId), inConversation, lt(receivedAt, newer.receivedAt))
    .all()
    .filter((row) => !cardWorkOf(row) && retireAsOlder(row, now)).length;
}

/** When Gmail took a thread's carrier away, the newest of its waiting rows takes over. */
export function promoteSuperseded(closed: InboxRow, now = timestamp()): void {
  const mailbox = mailboxById(closed.mailboxId);
  if (!mailbox || closed.senderAddress === mailbox.account || hasOtherCarrier(mailbox, closed)) return;
  const waiting = selectRows(
    ofOthers(mailbox, closed.threadId),
    inState('done'),
    hasReason('newer_message'),
    storedLive,
  )
    .all()
    .toSorted((a, b) => b.receivedAt.localeCompare(a.receivedAt));
  for (const row of waiting.filter(({ receivedAt }) => receivedAt === waiting[0]?.receivedAt)) {
    const isPlacedAfresh = row.triageJson && !row.claimLabel && inboxCardsOn(row.workspaceId);
    moveRow(asRead(row), isPlacedAfresh ? { ...TRIAGED, cardClosedBy: null } : comeBack(row, now), now);
  }
}

/** Closes an open row by what is stored of its Gmail state, unless the owner is working on its card. */
export function closeIfNotLive(row: InboxRow, now = timestamp()): boolean {
  const gmail = storedGmail(row);
  if (isLiveGmailState(gmail) || row.state === 'done' || cardWorkOf(row)) return false;
  const cardClosedBy = row.display === 'card' ? 'gmail' : row.cardClosedBy;
  const hasClosed = moveRow(asRead(row), { ...finished(closingReason(gmail), now), cardClosedBy }, now);
  if (hasClosed) promoteSuperseded(row, now);
  return hasClosed;
}
