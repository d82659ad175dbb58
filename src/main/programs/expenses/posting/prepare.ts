/** What the owner does with an import before its approval, and after its confirmation. */
import { readRun } from '#main/engine/index.ts';
import { conflict, refusal, ServiceError } from '#main/lib/index.ts';
import { openCardRun, requestOfRun, roomQueueEnabled } from '#main/rooms/requests/index.ts';
import { reopenRoomRecord } from '#main/rooms/cards/index.ts';
import {
  actionStateWords,
  applyExpensePicks,
  expenseResultImportable,
  expenseVendorCreationRequested,
  expenseVendorToAdd,
  isUnreviewedDuplicate,
  NEVER_SENT,
  withPriorAction,
  type ExpenseCandidate,
  type ExpensePicks,
} from '#shared/expenses/index.ts';
import {
  pendingFollowupsOf,
  programCardIsLocked,
  roomInputsOf,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { timestamp } from '#main/db/index.ts';
import { expenseChoicesFor } from '../books/questionChoices.ts';
import { readyQuickBooksBinding } from './binding.ts';
import { flagFromBooks } from './flagFromBooks.ts';
import { assertReadFor } from './company.ts';
import { expenseAsSeen, isExpenseCard, readCard, writeExpense, type ExpenseCard } from './expenseCard.ts';
import { buildPurchasePayload, pendingAction } from './payload.ts';
import { shareAnswers } from './sharedAnswers.ts';
import { settleReceiptTwins } from './twins.ts';

/**
 * The vendor is not among them. The order here is the order in which a refusal names the fields.
 */
const REQUIRED_FIELDS = [
  'amount',
  'currency',
  'transactionDate',
  'paymentType',
  'sourceAccountRef',
  'categoryAccountRef',
] as const;

const CLOSED = 'This card is closed.';

/** `working` is for a run that will end by itself. */
function assertNoOpenRun(workspaceId: string, id: string, working: string): void {
  // A run that stopped or waits for an answer needs the owner, so the refusal says what to do. In
  // any other state the caller's own `working` text is used.
  const status = openCardRun(workspaceId, id)?.status;
  if (!status) return;
  if (status === 'interrupted' || status === 'paused') {
    throw refusal(`The work on this card was ${status}. Resume or dismiss it in the room first.`);
  }
  const waits = 'The room is waiting for you on this card. Answer it in the room first.';
  throw refusal(status.startsWith('awaiting_') ? waits : working);
}

/**
 * Checks from the general to the particular and throws at the first failure, so the owner reads
 * one reason at a time. The duplicate check comes last, since its answer is of use only for a
 * complete expense.
 */
export function assertCandidateImportable(candidate: ExpenseCandidate): void {
  if (candidate.status === 'missing_info')
    throw refusal('Complete the missing fields before preparing this import.');
  // Compares with null and the empty string instead of testing for falsy values, so an amount of 0
  // does not count as missing.
  const empty = REQUIRED_FIELDS.filter((field) => candidate[field] === null || candidate[field] === '');
  if (empty.length > 0) throw refusal(`Missing required field(s) for import: ${empty.join(', ')}.`);
  if ((candidate.amount ?? 0) < 0)
    throw refusal('A negative amount is a refund, not an expense. Correct it, or enter it in QuickBooks.');
  if (!isUnreviewedDuplicate(candidate)) return;
  const of = candidate.possibleDuplicateOf ? ` of ${candidate.possibleDuplicateOf}` : '';
  throw refusal(`Flagged as a possible duplicate${of}. Confirm it is not a duplicate before importing.`);
}

/**
 * An open run is checked first, because it may still change the answers that the later checks look
 * at.
 */
function assertRoomResultImportable(workspaceId: string, id: string, card: ExpenseCard): void {
  assertNoOpenRun(
    workspaceId,
    id,
    'The room is still resolving this expense. Wait for the saved attempt to finish before preparing an import.',
  );
  if (card.status === 'needs_input' || card.missing.length > 0) {
    throw refusal(
      'Answer the remaining expense question and let the room verify it before preparing an import.',
    );
  }
  assertCandidateImportable(card.expenseCandidate);
  // This is the deciding test. The checks before it exist to give a more exact reason, and what
  // follows only words the refusal for a card that passed them and still cannot be imported.
  if (expenseResultImportable(card)) return;
  const lacksVendor =
    expenseVendorCreationRequested(card) && !card.expenseCandidate.vendorRef && !expenseVendorToAdd(card);
  throw refusal(
    lacksVendor
      ? 'The requested vendor record has not been resolved in QuickBooks. Resolve it before preparing an import.'
      : 'The expense still has an unresolved room blocker or required field.',
  );
}

/**
 * Turns the card as the owner saw it into an import that waits for approval, and sends nothing to
 * QuickBooks. It may be repeated: an unchanged card keeps its waiting action, and a changed one
 * gets a new action. A card with a stale revision is refused.
 */
export function prepareExpenseAction(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  options: { automatic?: boolean } = {},
): RoomResult {
  const at = { workspaceId, programId, id };
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before preparing an import.',
    noExpense: 'Only an expense candidate can be prepared for import.',
  });
  const { action: current, priorActions } = card.expenseCandidate;
  // An import that waits, or failed before it was sent, may be replaced. Replacing one that may
  // have been sent could lead to a second purchase.
  if (current && !NEVER_SENT.has(current.state))
    throw conflict(`This import is already ${actionStateWords(current)}; it cannot be re-prepared.`);
  if (programCardIsLocked(card.status)) throw conflict(CLOSED);
  assertRoomResultImportable(workspaceId, id, card);
  const destination = readyQuickBooksBinding(workspaceId, programId);
  assertReadFor(at, card, destination.connectionId);
  // Other cards of the same receipt are dealt with before a new action is made. If this card is
  // held because of them, the result is returned without an action, so callers must not assume
  // that one is there.
  if (current?.state !== 'pending_approval') {
    const twins = settleReceiptTwins(workspaceId, programId, { id, result: card }, options);
    if (twins.kind === 'held') return twins.result;
  }

  // Comes after the checks because buildPurchasePayload relies on a candidate that is importable.
  const payload = buildPurchasePayload(card.expenseCandidate, expenseVendorToAdd(card));
  const action = pendingAction(payload, destination, current);
  // The reference of one that was handed over stays on record, should it turn up in the books after all.
  const history = current?.submittedAt ? withPriorAction(priorActions, current) : priorActions;
  return writeExpense(at, card, { action, priorActions: history });
}

/**
 * Saves the owner's answers and, if asked, prepares the import when nothing else is open. It waits
 * for QuickBooks only when the picks change the date.
 */
export async function applyExpenseChoices(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  picks: ExpensePicks,
  { prepare }: { prepare?: boolean | undefined } = {},
): Promise<RoomResult> {
  const at = { workspaceId, programId, id };
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before choosing accounts.',
    noExpense: 'Only an expense card takes account picks.',
  });
  const { action } = card.expenseCandidate;
  if (programCardIsLocked(card.status)) throw conflict(CLOSED);
  // A failed import may take new answers, since preparing it again builds a new payload. A waiting
  // one may not, because its payload would no longer match the card.
  if (action && action.state !== 'failed_before_submission')
    throw conflict('This import is already prepared. Approve it, or change the expense first.');
  if (Object.keys(picks).length === 0) throw new ServiceError('BAD_REQUEST', 'Pick an answer first.');
  assertNoOpenRun(
    workspaceId,
    id,
    'The room is still working on this expense. Wait for it to finish, then pick again.',
  );
  // The open questions are worked out now, and the picks are applied to those instead of the list
  // saved with the card.
  const missing = expenseChoicesFor(workspaceId, programId, card);
  const picked = applyExpensePicks({ ...card, missing }, picks);
  // If the reading found 3 May and the owner picks 9 May, nobody has looked around the 9th yet.
  // When QuickBooks cannot be asked, flagFromBooks throws and the picks are not saved.
  const isNewDate = picked.expenseCandidate.transactionDate !== card.expenseCandidate.transactionDate;
  // A reading looks in the books only around the day that it has read.
  const flag = isNewDate
    ? await flagFromBooks(at, picked.expenseCandidate, 'pick the date again')
    : undefined;
  const saved = writeExpense(at, picked, { ...flag });
  // Only after the save, so that a failed write shares nothing with other cards.
  if (isExpenseCard(saved)) shareAnswers(at, saved);
  // The save has changed the card, so the preparation needs the saved revision. It runs its own
  // checks again and can still refuse after the answers are stored.
  return prepare && expenseResultImportable(saved)
    ? prepareExpenseAction(workspaceId, programId, id, saved.revision)
    : saved;
}

/** After a reading. Null when the card is not as that run has left it, or the owner has more to say. */
export function prepareResolvedPilotExpense(runId: string): RoomResult | null {
  const run = readRun(runId);
  if (!run?.roomId || !run.roomItemId || !roomQueueEnabled(run.roomId)) return null;
  if (run.status !== 'completed' && run.status !== 'completed_with_errors') return null;
  const { workspaceId, roomItemId: id } = run;
  const programId = roomInputsOf(run).roomProgramId;
  if (!programId || requestOfRun(workspaceId, runId)?.roomId !== run.roomId) return null;
  // A message that still waits may change the expense, so nothing is prepared ahead of it.
  if (pendingFollowupsOf(run).some(({ state }) => state === 'queued' || state === 'recorded')) return null;

  const card = readCard({ workspaceId, programId, id });
  // The last resolution must come from this run and the card must still belong to its agent.
  // Otherwise a late call could prepare what a newer reading has replaced.
  const isOfRun = card.lastResolution?.runId === runId && card.ownerAgentId === run.agentId;
  // An action that exists is left alone, even one that failed: trying again is the owner's
  // decision.
  if (!isOfRun || card.expenseCandidate?.action || !expenseResultImportable(card)) return null;
  return prepareExpenseAction(workspaceId, programId, id, card.revision, { automatic: true });
}

export function clearExpenseDuplicateFlag(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  const at = { workspaceId, programId, id };
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before clearing the duplicate flag.',
    noExpense: 'Only an expense candidate carries a duplicate flag.',
  });
  if (card.expenseCandidate.status !== 'possible_duplicate')
    throw refusal('This candidate is not flagged as a possible duplicate.');
  // Records the review and does not touch the candidate's status here. flagFromBooks looks for
  // this review and then no longer searches for duplicates.
  return writeExpense(at, card, { duplicateReview: { clearedAt: timestamp(), clearedBy: 'local_user' } });
}

/**
 * Takes the action off the card so that the expense can be changed. Without an action the card
 * comes back as it is, so a repeated withdrawal with the current revision does nothing.
 */
export function withdrawUnapprovedExpenseAction(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  const at = { workspaceId, programId, id };
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before changing the expense.',
    noExpense: 'Only an expense candidate carries an import action.',
  });
  const { action, priorActions } = card.expenseCandidate;
  if (!action) return card;
  if (!NEVER_SENT.has(action.state))
    throw conflict('This import may have reached QuickBooks. Check its outcome before changing the expense.');
  // The withdrawn import moves to the history instead of vanishing, and its reference stays known.
  const withdrawn = { action: null, priorActions: withPriorAction(priorActions, action) };
  return writeExpense(at, card, withdrawn, { error: undefined });
}

export function startNewExpenseImport(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  const at = { workspaceId, programId, id };
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before starting a new import.',
    noExpense: 'Only an expense candidate can be imported.',
  });
  const { action, priorActions } = card.expenseCandidate;
  // A card without an action is refused here too; it needs only a preparation.
  if (action?.state !== 'confirmed') {
    throw conflict(
      'Only a confirmed import can be superseded by a new one. Resolve an unfinished import with Check status first.',
    );
  }
  // The confirmed import goes into the history, where flagFromBooks finds its purchase id and so
  // does not flag the new import as a duplicate of it. Receipt, error and review mark belong to
  // the old import and are cleared.
  const reopened = writeExpense(
    at,
    card,
    { action: null, priorActions: withPriorAction(priorActions, action), sourceChangedAfterImport: null },
    { status: 'needs_review', reviewed: false, receipt: undefined, error: undefined },
  );
  // The card is written before its record is reopened, and the caller gets the card from that
  // write.
  reopenRoomRecord(workspaceId, programId, id);
  return reopened;
}
