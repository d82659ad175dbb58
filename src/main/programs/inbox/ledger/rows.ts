/** How rows are read and moved. Every move is one conditional update, so a writer that lost a race changes nothing. */
import { and, eq, inArray, isNull, lt, lte, or, sql, type SQL } from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { getDb, inboxMessages as messages, timestamp, type inboxMailboxes } from '#main/db/index.ts';
import {
  CONVERSATION,
  INBOX_MAX_ATTEMPTS,
  inboxBackoffMs,
  OPEN,
  type GmailState,
  type InboxRowState,
  type InboxStateReason,
} from '#shared/inbox/index.ts';

export type InboxMailbox = typeof inboxMailboxes.$inferSelect;
export type InboxRow = typeof messages.$inferSelect;
export type RowColumns = SQLiteUpdateSetSource<typeof messages>;
type Condition = SQL | undefined;

const IDS_PER_QUERY = 500;
const ERROR_CHARS = 500;

/** There is one connection, so whatever `work` calls is part of the transaction. */
export const inTransaction = <Result>(work: () => Result): Result => getDb().transaction(work);

export const later = (time: string, ms: number): string => timestamp(Date.parse(time) + ms);

export const asLastError = (text: string): string => text.slice(0, ERROR_CHARS);

export const inChunks = <Item>(items: readonly Item[], size = IDS_PER_QUERY): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );

// Conditions

/** Written out, since SQLite takes the index of these rows only for the very same words. */
export const storedLive = sql`(${messages.gmailUnread} = 1 AND ${messages.gmailInInbox} = 1 AND ${messages.gmailGone} IS NULL)`;

export const ofMailbox = (mailboxId: string) => eq(messages.mailboxId, mailboxId);
export const inState = (...states: InboxRowState[]) => inArray(messages.state, states);
export const isOpen = inState(...OPEN);
export const inConversation = inState(...CONVERSATION);
export const shownAs = (display: 'card' | 'line') => and(inState('on_work'), eq(messages.display, display));
export const hasReason = (reason: InboxStateReason) => eq(messages.stateReason, reason);
export const isDue = (now: string) => or(isNull(messages.nextAttemptAt), lte(messages.nextAttemptAt, now));
export const leaseFree = (now: string) => or(isNull(messages.leaseOwner), lt(messages.leaseUntil, now));
export const fromSomeoneElse = (account: string) =>
  sql`coalesce(${messages.senderAddress}, '') <> ${account}`;

export const theRow = (id: string, ...guards: Condition[]) => and(eq(messages.id, id), ...guards);
export const mine = (id: string, worker: string) => theRow(id, eq(messages.leaseOwner, worker));
export const asRead = (row: Pick<InboxRow, 'id' | 'state'>) => theRow(row.id, inState(row.state));

// Reading

export const selectRows = (...conditions: Condition[]) =>
  getDb()
    .select()
    .from(messages)
    .where(and(...conditions));

export const rowById = (id: string): InboxRow | undefined => selectRows(theRow(id)).get();

/** The keys are Gmail's message ids. */
export function rowsByMessageIds(mailboxId: string, messageIds: readonly string[]): Map<string, InboxRow> {
  const rows = inChunks(messageIds).flatMap((ids) =>
    selectRows(ofMailbox(mailboxId), inArray(messages.messageId, ids)).all(),
  );
  return new Map(rows.map((row) => [row.messageId, row]));
}

type GmailColumns = Pick<InboxRow, 'gmailUnread' | 'gmailInInbox' | 'gmailGone'>;

export const storedGmail = (row: GmailColumns): GmailState => ({
  unread: row.gmailUnread,
  inInbox: row.gmailInInbox,
  gone: row.gmailGone,
});

export const gmailColumns = ({ unread, inInbox, gone }: GmailState): GmailColumns => ({
  gmailUnread: unread,
  gmailInInbox: inInbox,
  gmailGone: gone,
});

/** Stored for a message whose headers Gmail failed to give. */
export const isPlaceholder = (row: Pick<InboxRow, 'rfcMessageId' | 'senderAddress' | 'subject'>): boolean =>
  row.rfcMessageId === null && row.senderAddress === null && row.subject === null;

// Writing

export const NO_LEASE = { leaseOwner: null, leaseUntil: null } as const;
export const NO_RETRY = { nextAttemptAt: null, lastError: null } as const;

/** For what leaves the state as it is. Answers how many rows changed. */
export const updateRows = (where: Condition, columns: RowColumns, now: string): number =>
  getDb()
    .update(messages)
    .set({ ...columns, updatedAt: now })
    .where(where)
    .run().changes;

export interface Move extends RowColumns {
  state: InboxRowState;
  stateReason: InboxStateReason;
}

/**
 * Every change of state. It ends the row's lease, so that a late answer of the model finds nothing to write
 * on, and only a done row has a retention clock.
 */
export function moveRows(where: Condition, to: Move, now: string): number {
  const clock = to.state === 'done' ? {} : { handledAt: null };
  return updateRows(where, { display: null, ...NO_LEASE, ...clock, ...to, stateChangedAt: now }, now);
}

export const moveRow = (where: Condition, to: Move, now: string): boolean => moveRows(where, to, now) > 0;

export const onWork = (display: 'card' | 'line', stateReason: InboxStateReason): Move => ({
  state: 'on_work',
  display,
  stateReason,
});

export const TRIAGED: Move = { state: 'triaged', stateReason: 'triaged', nextAttemptAt: null };

/** Failed for good: only the owner's Retry goes on from here. */
export const failed = (stateReason: InboxStateReason): Move => ({
  state: 'failed',
  stateReason,
  nextAttemptAt: null,
});

/** Off Work without having been dealt with, so its text is kept. */
export const setAside = (stateReason: InboxStateReason): Move => ({ state: 'done', stateReason });

export const clockStarted = (now: string) => sql`coalesce(${messages.handledAt}, ${now})`;

/** Dealt with: the time after which its text is dropped begins. */
export const finished = (stateReason: InboxStateReason, now: string): Move => ({
  ...setAside(stateReason),
  handledAt: clockStarted(now),
  nextAttemptAt: null,
});

/** Where a done row goes when it belongs on Work again. It keeps its answer and its card. */
export function comeBack(row: InboxRow, now: string): Move {
  const back = { stateReason: 'live_again', cardClosedBy: null } as const;
  if (row.claimLabel) return { ...back, state: 'on_work', display: 'line' };
  if (row.triageJson) {
    return { ...back, state: 'on_work', display: row.cardClosedBy === 'gmail' ? 'card' : 'line' };
  }
  if (isPlaceholder(row)) {
    return { ...back, ...failed('unreadable'), nextAttemptAt: now, fetchAttempts: INBOX_MAX_ATTEMPTS };
  }
  return { ...back, state: 'new', triageAttempts: 0, fetchAttempts: 0 };
}

/** Counts a failed read or card write: the row waits and is tried again, or fails when its tries are used up. */
export function countFailure(
  row: Pick<InboxRow, 'fetchAttempts'>,
  failure: { where: Condition; reason: InboxStateReason; error: string; also?: RowColumns },
  now: string,
): 'failed' | 'waiting' {
  const fetchAttempts = row.fetchAttempts + 1;
  const columns = { ...failure.also, fetchAttempts, lastError: asLastError(failure.error) };
  if (fetchAttempts >= INBOX_MAX_ATTEMPTS) {
    moveRow(failure.where, { ...columns, ...failed(failure.reason) }, now);
    return 'failed';
  }
  updateRows(failure.where, { ...columns, nextAttemptAt: later(now, inboxBackoffMs(fetchAttempts)) }, now);
  return 'waiting';
}
