/*
 * Derives from a card, the owner's edits and the host what the panel may show and offer, and puts
 * the card's state into one sentence. cardViewOf comes first: it folds status, last attempt,
 * blocker and answers into flags, and the functions after it take those flags rather than working
 * them out again. Nothing here writes or keeps state, so a changed card or edit needs a new view.
 * attemptError and statusSentence split the telling between them, so that one failure is not
 * reported twice.
 */
import {
  expenseRef,
  expenseResultImportable,
  hasPreparedExpenseAction,
  isUnreviewedDuplicate,
  type ExpenseAction,
} from '#shared/expenses/index.ts';
import {
  awaitsActionOutcome,
  awaitsReplyOutcome,
  cardCanReopen,
  draftIssues,
  hasPlaceholder,
  isAcceptedDraft,
  programCardIsLocked,
  unansweredQuestions,
  type RoomResolutionBlocker,
} from '#shared/rooms/index.ts';
import { answersWithGuesses } from '../answers.ts';
import { answersApplied } from '../cardPresentation.ts';
import { expenseImportableWithPicks, expenseRefPicks } from '../expenseCase.ts';
import type { PanelInputs } from './panelInputs.ts';
import { sameAnswers, type CardEdits } from './useCardEdits.ts';

/** What follows from a card and the owner's edits. */
export function cardViewOf(edits: CardEdits, typing: ReadonlySet<string>, host: PanelInputs) {
  const { card, draft, dirty } = edits;
  const { workType, gmail, answerProgress: progress, resolutionBlocker: blocker } = card;
  const offers = (action: (typeof card.availableActions)[number]) => card.availableActions.includes(action);
  // A prepared expense action locks the card even while its status is still open, since the entry
  // to approve was made from the card as it stood.
  const locked = programCardIsLocked(card.status) || hasPreparedExpenseAction(card);
  const isDraft = workType === 'draft';
  const isExpense = workType === 'expense_candidate';
  const isDuplicate = !locked && isUnreviewedDuplicate(card.expenseCandidate);
  // Nobody needs to say which account paid for a duplicate.
  const requiredFields = locked || isDuplicate ? [] : card.missing;
  // These are the owner's values completed with guesses, and may differ from what is saved.
  // unsavedGuesses below reports that difference, so that a guess can be saved before it is sent.
  const answers = answersWithGuesses(requiredFields, edits.values, typing);
  // Holds when each open question can be settled by choosing a QuickBooks reference. The length
  // test matters because every() is true for an empty list, which would turn a card without
  // questions into a choice.
  const choiceImport =
    isExpense &&
    requiredFields.length > 0 &&
    requiredFields.every(({ options }) => options?.some(expenseRef));

  // The run's status outranks the state of the progress. With state 'failed' and runStatus
  // 'interrupted' the card counts as stopped, not failed, so it offers to resume the request
  // instead of a retry.
  const isStopped = progress?.runStatus === 'paused' || progress?.runStatus === 'interrupted';
  const working = progress?.state === 'working' && !isStopped;
  const failed = progress?.state === 'failed' && !isStopped;
  // This asks the card as saved, while allAnswered below asks the values with guesses filled in. A
  // retry can go without new answers only if the saved ones are complete.
  const hasSavedAnswers = requiredFields.length > 0 && unansweredQuestions(card).length === 0;
  const retryExpenseResolution = isExpense && failed && hasSavedAnswers && !dirty;
  // A retry may be wanted without a failed attempt: a blocker can demand it, or a read that failed
  // in passing.
  const wantsRetry = failed || blocker?.retryRequired === true || blocker?.kind === 'transient_read';
  const isIdle = !locked && !working && !isStopped;
  const isOwnText = isDraft && (edits.unsavedText || card.ownerEdited === true);
  // The owner's own words need no further check once they are not blank and hold no placeholder.
  // 'I will bring it today.' passes when the owner typed it, but the same kind of promise from the
  // room can still raise an issue. '[day]' left in the text stops both.
  const isAccepted =
    isAcceptedDraft({ ...card, draft }) || (isOwnText && draft.trim() !== '' && !hasPlaceholder(draft));
  // Null means that the questions are not all a matter of choosing references, which refPicks
  // below passes on.
  const picks = choiceImport ? expenseRefPicks(card, answers) : null;

  // Most offers depend on isIdle, so a card that is locked, working or stopped does not invite a
  // second start. The two retry flags exclude each other: a failed expense with complete saved
  // answers takes retryExpenseResolution, other attempts retryFailedAttempt.
  return {
    locked,
    isDraft,
    isExpense,
    isAction: workType === 'action',
    ready: card.status === 'ready' && !dirty,
    canSend: isDraft && Boolean(gmail?.recipient) && offers('send_source_reply'),
    answerMode: host.onSendAnswers ? ('send' as const) : ('save' as const),
    requiredFields,
    answers,
    unsavedGuesses: !sameAnswers(answers, edits.values),
    allAnswered: unansweredQuestions({ missing: requiredFields, values: answers }).length === 0,
    hasChoices: requiredFields.some(({ options }) => options),
    issues: isAccepted ? [] : draftIssues({ ...card, draft, values: answers }),
    choiceImport: choiceImport && isIdle,
    // Picks that leave something open go to the room as answers.
    refPicks: picks && isIdle && expenseImportableWithPicks(card, picks) ? picks : null,
    isDuplicate,
    importable: isIdle && expenseResultImportable(card),
    // Nothing is asked or wrong, and nobody is reading it.
    unread:
      isIdle &&
      card.expenseCandidate !== undefined &&
      !wantsRetry &&
      !blocker &&
      !isDuplicate &&
      card.missing.length === 0 &&
      !expenseResultImportable(card),
    caseFailed:
      failed &&
      progress.kind === 'case' &&
      progress.runStatus !== 'completed' &&
      !card.lastResolution &&
      card.missing.length === 0,
    working,
    stoppedRequestId: (isStopped && !locked && progress.requestId) || undefined,
    retryExpenseResolution,
    // A write in doubt is never tried again by a button, and a button's run has its own "Try again".
    retryFailedAttempt:
      wantsRetry &&
      !working &&
      !isStopped &&
      !retryExpenseResolution &&
      blocker?.kind !== 'unconfirmed_external_write' &&
      (!progress || progress.runId !== card.cardAction?.runId),
    availableProposals: card.proposedActions.filter(({ status }) => status === 'available'),
    // A host's own row brings back what was put off there.
    canReopen: !host.rowless && cardCanReopen(card),
    awaitingOutcome: awaitsReplyOutcome(card),
    awaitingActionOutcome: awaitsActionOutcome(card),
    readReceipt: card.actionReceipts.some(
      ({ action, status }) => action === 'mark_source_read' && status === 'completed',
    ),
    marksReadOnAcknowledge: gmail !== undefined && offers('mark_source_read'),
  };
}
type CardView = ReturnType<typeof cardViewOf>;

/** Why the last attempt failed, where the card offers another one. */
export const attemptError = ({ card }: CardEdits, view: CardView): string | undefined =>
  view.retryFailedAttempt && card.resolutionBlocker?.kind !== 'connection'
    ? card.answerProgress?.error
    : undefined;

/** A blocker that knows only that the attempt left the card as it was: the attempt's own error says that already. */
export const isToldByAttempt = (edits: CardEdits, view: CardView): boolean =>
  edits.card.resolutionBlocker?.retryRequired === true && Boolean(attemptError(edits, view));

function plainBlocker({ kind }: Pick<RoomResolutionBlocker, 'kind'>, isExpense: boolean): string | undefined {
  // Questions on the card speak for themselves, so this kind gets no sentence.
  if (kind === 'owner_input') return undefined;
  if (kind === 'connection')
    return isExpense ? 'QuickBooks needs sign-in.' : 'A connected source needs sign-in.';
  if (kind === 'transient_read') return 'The last read failed. Retry when you are ready.';
  if (kind === 'unconfirmed_external_write')
    return 'Delivery unconfirmed. Check the destination before trying again.';
  // Reached by the kinds not named above, such as 'implementation'.
  return 'The room hit a problem it cannot fix on its own.';
}

/**
 * Picks the sentence by the state of the import. A confirmed one with the label 'Acme' and
 * purchase 12 reads 'Logged in QuickBooks (Acme) as purchase 12.'; without label or reference it
 * is just 'Logged in QuickBooks.'
 */
function importSentence({ state, providerReference, destinationCompanyLabel }: ExpenseAction): string {
  const books = destinationCompanyLabel ? `QuickBooks (${destinationCompanyLabel})` : 'QuickBooks';
  return {
    pending_approval: `Ready for ${books}. Nothing is posted until you approve it.`,
    submitting: `Posting to ${books}…`,
    confirmed: `Logged in ${books}${providerReference ? ` as purchase ${providerReference.purchaseId}` : ''}.`,
    outcome_unknown: 'QuickBooks did not confirm this purchase. It will not be sent again: check its status.',
    failed_before_submission: 'This expense was not posted. You can import it again.',
  }[state];
}

export function statusSentence(
  edits: CardEdits,
  view: CardView,
  { foundNoReply, answersSent }: { foundNoReply: boolean; answersSent: boolean },
): string | undefined {
  const { card, unsavedText } = edits;
  const { status, answerProgress, resolutionBlocker } = card;
  // An import outranks all that follows, including a completed status. That is why a completed
  // expense further down can be said to have closed without one.
  if (card.expenseCandidate?.action) return importSentence(card.expenseCandidate.action);
  if (view.isExpense && answerProgress?.state === 'working') {
    // A first reading has no answers to go by.
    return answerProgress.kind === 'case' || !Object.values(card.values).some((answer) => answer.trim())
      ? 'The room is working on this expense.'
      : 'Answers saved. The room is working on this expense.';
  }
  // A blocker outlives the card's end, and must not hide that a reply has left or may have.
  if (!programCardIsLocked(status)) {
    // The panel prints the attempt's error as an alert, so a sentence here would say the same
    // again.
    if (isToldByAttempt(edits, view)) return undefined;
    // A blocker ends the search even when plainBlocker has no sentence for it.
    if (resolutionBlocker) return plainBlocker(resolutionBlocker, view.isExpense);
    if (answersApplied(card)) return 'Answers applied. The room resolves the rest in QuickBooks.';
  }
  if (status === 'completed') {
    if (view.isExpense) return 'Closed without an import.';
    if (card.receipt) return view.readReceipt ? 'Sent and marked read.' : 'Sent.';
    return view.readReceipt ? 'Handled and marked read.' : 'Handled.';
  }
  if (status === 'deferred') return 'Tracked for later.';
  if (status === 'sending') return 'Sending…';
  if (status === 'unconfirmed') {
    // The status can be in doubt over something other than a reply. Looking in Gmail would not
    // settle that, so the general warning stands in.
    if (!view.awaitingOutcome) return plainBlocker({ kind: 'unconfirmed_external_write' }, view.isExpense);
    return foundNoReply
      ? 'No reply from you is in this thread. If it is not in Sent either, choose Not sent.'
      : 'Delivery unconfirmed. Check Sent in Gmail, then say what happened.';
  }
  // From here on the card is open and unblocked, and the sentence is about the owner's own doings.
  // Unsaved text comes before the news that answers were sent, as it still needs an act.
  if (unsavedText) return 'Unsaved changes';
  if (!answersSent) return undefined;
  return view.isDraft ? 'Answers sent to the room. It will rewrite the reply.' : 'Answers sent to the room.';
}
