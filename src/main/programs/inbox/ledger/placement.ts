/** The ledger's side of putting sorted mail on Work, and of keeping a row with its card. */
import { asc, desc, eq, inArray, isNotNull, lte, ne, sql } from 'drizzle-orm';
import { getDb, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import {
  ADOPTED_TRIAGE,
  INBOX_GMAIL_CLOSING_REASONS,
  type InboxRowState,
  type InboxStateReason,
  type InboxTriageAnswer,
} from '#shared/inbox/index.ts';
import { mailboxById } from './mailboxes.ts';
import {
  asLastError,
  asRead,
  countFailure,
  finished,
  inChunks,
  inState,
  inTransaction,
  isDue,
  moveRow,
  NO_RETRY,
  ofMailbox,
  onWork,
  rowById,
  selectRows,
  shownAs,
  storedLive,
  theRow,
  TRIAGED,
  updateRows,
  type InboxRow,
} from './rows.ts';
import { newerOpenRow, retireAsOlder, supersedeOlder, type MailboxKey } from './threads.ts';

/** The newest comes first. */
export const rowsToPlace = (mailboxId: string, now = timestamp()): InboxRow[] =>
  selectRows(ofMailbox(mailboxId), inState('triaged'), storedLive, isDue(now))
    .orderBy(desc(messages.receivedAt), asc(messages.id))
    .all();

export const dueReminders = (mailboxId: string, now = timestamp()): InboxRow[] =>
  selectRows(ofMailbox(mailboxId), shownAs('line'), storedLive, lte(messages.remindAt, now))
    .orderBy(asc(messages.remindAt))
    .all();

export const setRemindAt = (rowId: string, remindAt: string, now = timestamp()): boolean =>
  updateRows(theRow(rowId, shownAs('line')), { remindAt }, now) > 0;

interface Placing {
  reason: InboxStateReason;
  /** The states that the row may be in. */
  from?: readonly InboxRowState[];
}

export function placeAsLine(
  rowId: string,
  { reason, claimLabel, from = ['triaged'] }: Placing & { claimLabel?: string | null },
  now = timestamp(),
): boolean {
  const to = { ...onWork('line', reason), ...NO_RETRY, claimLabel: claimLabel ?? undefined };
  return moveRow(theRow(rowId, inState(...from)), to, now);
}

/** Afterwards the row is the only one that shows as this card. */
export function placeAsCard(
  input: Placing & { mailbox: MailboxKey; row: InboxRow; cardId: string },
  now = timestamp(),
): boolean {
  const { mailbox, row, cardId, reason, from = ['triaged'] } = input;
  return inTransaction(() => {
    const to = { ...onWork('card', reason), ...NO_RETRY, resultId: cardId, fetchAttempts: 0 };
    if (!moveRow(theRow(row.id, inState(...from), storedLive), to, now)) return false;
    const holders = selectRows(eq(messages.resultId, cardId), shownAs('card'), ne(messages.id, row.id));
    for (const holder of holders.all()) {
      if (holder.receivedAt < row.receivedAt) retireAsOlder(holder, now);
      else moveRow(asRead(holder), { ...onWork('line', 'placed'), resultId: null }, now);
    }
    supersedeOlder(mailbox, row, now);
    return true;
  });
}

export const recordPlacementFailure = (row: InboxRow, error: string, now = timestamp()) =>
  countFailure(row, { where: theRow(row.id, inState('triaged')), reason: 'card_write', error }, now);

export const finishRow = (row: InboxRow, reason: InboxStateReason, now = timestamp()): boolean =>
  moveRow(asRead(row), finished(reason, now), now);

export const placeAgain = (row: InboxRow, now = timestamp()): boolean =>
  moveRow(theRow(row.id, inState(row.state), isNotNull(messages.triageJson)), TRIAGED, now);

/** Ties a card that the room has already to its row. `linked`: the row is not on Work, but knows its card. */
export function adoptAsCard(
  input: { mailbox: MailboxKey; rowId: string; cardId: string; triage: InboxTriageAnswer },
  now = timestamp(),
): 'card' | 'linked' | 'none' {
  const { mailbox, rowId, cardId, triage } = input;
  return inTransaction(() => {
    const row = rowById(rowId);
    if (!row || (row.resultId && row.resultId !== cardId)) return 'none';
    const answer = row.triageJson ? {} : { triageJson: triage, triageModel: ADOPTED_TRIAGE, triagedAt: now };
    const link = { ...answer, resultId: cardId };
    const isOwn = row.senderAddress === mailbox.account;
    if (row.state !== 'done' && (isOwn || !newerOpenRow(mailbox, row.threadId, row.receivedAt))) {
      moveRow(asRead(row), { ...onWork('card', 'adopted'), ...NO_RETRY, ...link }, now);
      supersedeOlder(mailbox, row, now);
      return 'card';
    }
    const wasClosedByGmail = INBOX_GMAIL_CLOSING_REASONS.some((reason) => reason === row.stateReason);
    updateRows(theRow(rowId), { ...link, cardClosedBy: wasClosedByGmail ? 'gmail' : undefined }, now);
    return 'linked';
  });
}

/** Those of the cards that some row of the mailbox holds. */
export function linkedCardIds(mailboxId: string, cardIds: readonly string[]): Set<string> {
  const { resultId, mailboxId: ofRow } = messages;
  // By card alone: the mailbox's own indexes would lead through all its rows.
  const rows = inChunks(cardIds).flatMap((ids) =>
    getDb().select({ resultId, ofRow }).from(messages).where(inArray(resultId, ids)).all(),
  );
  return new Set(rows.flatMap((row) => (row.ofRow === mailboxId && row.resultId) || []));
}

/** Brings a done row back as its card, because the owner is working on that. */
export function holdForOwnerWork(row: InboxRow, { inFlight = false } = {}, now = timestamp()): boolean {
  const notAnswered = sql`coalesce(${messages.stateReason}, '') NOT IN ('sent', 'handled')`;
  const guard = theRow(row.id, inState('done'), inFlight ? undefined : notAnswered);
  return inTransaction(() => {
    if (!moveRow(guard, { ...onWork('card', 'placed'), cardClosedBy: null }, now)) return false;
    const mailbox = mailboxById(row.mailboxId);
    if (mailbox) supersedeOlder(mailbox, row, now);
    return true;
  });
}

/** `draftMessageId` is the message that the draft answers; `counts`, whether a failure uses up a try. */
export function recordDraft(
  rowId: string,
  input: { draftMessageId: string } | { retryAt: string; error: string; counts: boolean },
  now = timestamp(),
): void {
  const columns =
    'draftMessageId' in input
      ? { ...NO_RETRY, draftMessageId: input.draftMessageId }
      : {
          nextAttemptAt: input.retryAt,
          lastError: asLastError(`Draft: ${input.error}`),
          fetchAttempts: sql`${messages.fetchAttempts} + ${Number(input.counts)}`,
        };
  updateRows(theRow(rowId, shownAs('card')), columns, now);
}
