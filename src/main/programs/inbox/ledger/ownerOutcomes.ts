/** What the owner does with a row without writing to Gmail. */
import { timestamp } from '#main/db/index.ts';
import {
  INBOX_FINISH_REASONS,
  INBOX_TRIAGE_TITLE_CHARS,
  OWNER_TRIAGE,
  type InboxFinishReason,
  type InboxTriageAnswer,
} from '#shared/inbox/index.ts';
import { closeUnshielded } from './receipts.ts';
import {
  asRead,
  finished,
  inState,
  inTransaction,
  isOpen,
  leaseFree,
  moveRow,
  NO_RETRY,
  onWork,
  rowById,
  setAside,
  theRow,
  TRIAGED,
  type InboxRow,
  type Move,
} from './rows.ts';
import { hasOtherCarrier, type MailboxKey } from './threads.ts';

/**
 * The isOpen guard is part of the update, so a row that was closed in the meantime stays closed
 * and the answer is false.
 */
export const markSentToRoom = (rowId: string, claimLabel: string, now = timestamp()): boolean =>
  moveRow(theRow(rowId, isOpen), { ...onWork('line', 'sent_to_room'), claimLabel }, now);

export const markNotForMe = (rowId: string, now = timestamp()): boolean =>
  moveRow(theRow(rowId, isOpen), setAside('owner_not_for_me'), now);

/** Answers the rows that moved. */
export const finishByOwner = (
  rowIds: readonly string[],
  reason: InboxFinishReason,
  now = timestamp(),
): string[] =>
  inTransaction(() => rowIds.filter((id) => moveRow(theRow(id, isOpen), finished(reason, now), now)));

/** Answers the rows that are on Work again: none whose conversation has moved on. */
export function undoOwnerFinish(
  mailbox: MailboxKey,
  rowIds: readonly string[],
  now = timestamp(),
): InboxRow[] {
  // An empty array drops the row from the answer, through flatMap below.
  const undo = (id: string): InboxRow[] => {
    const row = rowById(id);
    // An unknown id fails this test too, as its mailboxId is undefined.
    if (row?.mailboxId !== mailbox.id || row.state !== 'done') return [];
    if (!INBOX_FINISH_REASONS.some((reason) => reason === row.stateReason)) return [];
    // The owner's own mail skips this check, because notes to self take no part in the handover
    // between a thread's mails.
    if (row.senderAddress !== mailbox.account && hasOtherCarrier(mailbox, row)) return [];
    moveRow(asRead(row), onWork(row.resultId ? 'card' : 'line', 'placed'), now);
    const restored = rowById(id);
    // closeUnshielded runs only for rows without a card, and may close the row again at once. Such
    // a row is left out of the answer, as it is not on Work after all.
    return restored && (restored.resultId || !closeUnshielded(restored, now)) ? [restored] : [];
  };
  return inTransaction(() => rowIds.flatMap(undo));
}

/** Sorts a row that the owner moved to Work before a model did. Not while a worker has it. */
export function labelByOwner(row: InboxRow, now = timestamp()): boolean {
  // Takes the place of a model's answer, so the row can go on as triaged. A missing or blank
  // subject gives the fixed title, and a long one is cut to the limit.
  const answer: InboxTriageAnswer = {
    category: 'needs_attention',
    signals: {
      explicitRequest: false,
      deadlineState: 'none',
      commitmentState: 'none',
      relationshipImportance: 'normal',
      consequence: 'low',
      suspicious: false,
    },
    title: (row.subject?.trim() || 'An email you moved to Work').slice(0, INBOX_TRIAGE_TITLE_CHARS),
    summary: 'You moved this email to Work.',
    confidence: 1,
    actions: [],
  };
  const triage = { triageJson: answer, triageModel: OWNER_TRIAGE, triagedAt: now };
  // The row must still be in the state the caller read. For a new row the lease must be free as
  // well, or a worker's answer and this one could overwrite each other.
  const guard = theRow(row.id, inState(row.state), row.state === 'new' ? leaseFree(now) : undefined);
  return moveRow(guard, { ...TRIAGED, ...NO_RETRY, ...triage, fetchAttempts: 0 }, now);
}

/** The owner's Retry. A row that only lacked its card keeps its answer. */
export function resetFailedRow(row: InboxRow, now = timestamp()): boolean {
  // Going back to triaged spares a second sorting. Without a stored answer, or after any other
  // failure, the row starts over as new.
  const isSorted = row.stateReason === 'card_write' && row.triageJson;
  const to: Move = isSorted ? TRIAGED : { state: 'new', stateReason: 'retry' };
  // Both paths get their full number of tries again.
  const afresh = { ...NO_RETRY, triageAttempts: 0, fetchAttempts: 0 };
  return moveRow(theRow(row.id, inState('failed')), { ...to, ...afresh }, now);
}

export function closeAsOwnMail(rowId: string, now = timestamp()): boolean {
  const lastError = 'Your own email to someone else: not listed on Work.';
  // Spread after finished, so this text is the one stored. It applies to failed rows, such as a
  // placeholder that recoverUnreadableRow kept.
  return moveRow(theRow(rowId, inState('failed')), { ...finished('own_mail', now), lastError }, now);
}
