/*
 * Sorts expense cards for the owner and tells whether chosen answers would make one importable.
 * Both sorters are ladders in which the first matching rule wins, so moving a rule changes the
 * result even where its condition stays the same. They read the import action, the card's status,
 * the answer progress and the blocker, and fall back on the shared import check at the end. The
 * last two functions work in turn: expenseRefPicks makes the picks from the answers, and
 * expenseImportableWithPicks tries them on the card.
 */
import {
  applyExpensePicks,
  ExpensePickError,
  expenseRefPicksAmong,
  expenseResultImportable,
  isUnreviewedDuplicate,
  REASSIGN,
  type ExpensePicks,
} from '#shared/expenses/index.ts';
import { unansweredQuestions, type ListedRoomResult, type RoomResult } from '#shared/rooms/index.ts';
import type { Answers } from './answers.ts';

/**
 * Two views of an expense card, which differ on purpose. The bucket asks whether the owner has done their part, so an
 * import under way is done and a deferred card is not. The case asks whether anything still moves.
 */

export function expenseBucketFor(card: ListedRoomResult): 'needs_you' | 'pending' | 'ready' | 'done' {
  const { expenseCandidate: candidate, answerProgress: progress, resolutionBlocker: blocker, status } = card;
  if (!candidate) return 'needs_you';
  const action = candidate.action?.state;
  // The import's own state outranks the card's status: a card that is still "ready" counts as done
  // while its purchase is being submitted.
  if (action === 'submitting' || action === 'confirmed') return 'done';
  if (action === 'failed_before_submission' || action === 'outcome_unknown') return 'needs_you';
  if (status === 'completed') return 'done';
  if (status === 'deferred') return 'needs_you';
  // Has to come before the working rule. A paused case can still have the progress state working,
  // and would otherwise sit in pending although it waits for the owner.
  if (progress?.kind === 'case' && ['paused', 'interrupted'].includes(progress.runStatus)) return 'needs_you';
  if (progress?.state === 'working') return 'pending';
  if (blocker?.retryRequired) return 'needs_you';
  if (blocker && blocker.kind !== 'owner_input') return 'pending';
  if (progress?.state === 'failed' || card.missing.length > 0 || status === 'needs_input') return 'needs_you';

  // Compared with null, so an amount of 0 counts as known. One missing account out of the two is
  // enough.
  const lacksOnlyAccounts =
    candidate.amount !== null &&
    candidate.paymentType &&
    !(candidate.sourceAccountRef && candidate.categoryAccountRef);
  // With the answers applied, missing accounts are left to the room. The rule stands before the
  // missing_info test, which would hand the card back to the owner.
  if (progress?.state === 'applied' && lacksOnlyAccounts && candidate.status !== 'possible_duplicate')
    return 'pending';
  if (candidate.status === 'missing_info' || isUnreviewedDuplicate(candidate)) return 'needs_you';
  return expenseResultImportable(card) ? 'ready' : 'needs_you';
}

const SECTION_OF = {
  done: 'done',
  deferred: 'done',
  working: 'pending',
  queued: 'pending',
  checking_outcome: 'needs_you',
  needs_approval: 'needs_you',
  waiting_on_system: 'needs_you',
  needs_answer: 'needs_you',
} as const;

const STOPPED_RUNS = new Set(['paused', 'interrupted', 'failed', 'completed_with_errors']);

/**
 * Takes the section from the table, so a state cannot appear under two different sections.
 */
const inState = (state: keyof typeof SECTION_OF, label: string) => ({
  state,
  label,
  section: SECTION_OF[state],
});

export function projectRoomExpenseCase(card: ListedRoomResult) {
  const { answerProgress: progress, resolutionBlocker: blocker, status } = card;
  const action = card.expenseCandidate?.action?.state;
  if (action === 'confirmed' || status === 'completed') return inState('done', 'Done');
  if (action === 'outcome_unknown' || status === 'unconfirmed')
    return inState('checking_outcome', 'Check QuickBooks outcome');
  if (status === 'deferred') return inState('deferred', 'Deferred');
  if (action === 'pending_approval') return inState('needs_approval', 'Review QuickBooks purchase');
  if (action === 'failed_before_submission')
    return inState('waiting_on_system', 'Not submitted · retry safely');
  if (action === 'submitting') return inState('working', 'Submitting to QuickBooks');

  // Without progress the run is an empty string, which matches none of the states tested below.
  const run = progress?.runStatus ?? '';
  if (progress?.kind === 'case' && STOPPED_RUNS.has(run))
    return inState(
      'waiting_on_system',
      run === 'paused' ? 'Paused · continue this card' : 'Needs continuation',
    );
  if (run === 'awaiting_approval') return inState('needs_approval', 'Needs approval');
  if (run === 'awaiting_input') return inState('needs_answer', 'Needs your answer');
  if (progress?.state === 'working')
    return run === 'queued' ? inState('queued', 'Queued') : inState('working', 'With the room');

  if (blocker?.kind === 'owner_input')
    return inState(
      'needs_answer',
      blocker.nextAction === REASSIGN ? 'Change case lead' : 'Needs your answer',
    );
  // Any blocker but the owner's input ends here, under needs_you, where the bucket may call the
  // same card pending.
  if (blocker) return inState('waiting_on_system', 'Needs a fix');
  if (unansweredQuestions(card).length > 0 || status === 'needs_input')
    return inState('needs_answer', 'Needs your answer');
  return inState(
    'waiting_on_system',
    expenseResultImportable(card) ? 'Ready to process' : 'Needs resolution',
  );
}

/** Null unless every question of an expense is answered by a choice that sets something on it. */
export function expenseRefPicks(card: RoomResult, answers: Answers): ExpensePicks | null {
  // No open questions also means null: every() is true for an empty list and would pass off empty
  // picks as a full answer.
  if (card.workType !== 'expense_candidate' || card.missing.length === 0) return null;
  const picks = expenseRefPicksAmong(card, answers);
  return card.missing.every(({ key }) => Object.hasOwn(picks, key)) ? picks : null;
}

export function expenseImportableWithPicks(card: RoomResult, picks: ExpensePicks): boolean {
  try {
    return expenseResultImportable(applyExpensePicks(card, picks));
  } catch (error) {
    // Only picks that do not fit the card mean "not importable". Any other error is a fault and
    // goes on to the caller.
    if (error instanceof ExpensePickError) return false;
    throw error;
  }
}
