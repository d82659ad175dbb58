/** Finding out whether an import that is in doubt has reached the books. */
import { conflict, ServiceError } from '#main/lib/index.ts';
import { cents, docNumberOf, renderLogged, type ExpenseAction } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { findPurchasesByReference, type QuickBooksReadFailure } from '../books/reads.ts';
import { quickBooksEnvironment, quickBooksStatusConnection } from './binding.ts';
import { isReadFor } from './company.ts';
import { expenseAsSeen, isExpenseCard, readCard, settleImport } from './expenseCard.ts';
import { purchaseOf } from './payload.ts';
import { isCommitAtWork, NEVER_WENT_OUT, neverDispatched, settleStoppedCommit } from './stoppedCommits.ts';

/** So long after its sending a purchase may still be on its way, or saved and not yet shown. */
export const SETTLING_MS = 120_000;

/**
 * What a check tells the owner. `not_found` also covers an import that is still being sent, so the
 * message and not the outcome sets those two apart. `problem` means that the search itself failed
 * and nothing was learned.
 */
export interface ExpenseStatus {
  outcome: 'confirmed' | 'not_sent' | 'not_found' | 'problem';
  /** For the owner. */
  message: string;
  result: RoomResult;
  /**
   * Set only with `problem`. The type is drawn from `purchaseLookupProblem`, so a code added there
   * is accepted here too.
   */
  code?: ReturnType<typeof purchaseLookupProblem>['code'];
}

function purchaseLookupProblem(lookup: QuickBooksReadFailure) {
  // The type parameter keeps each code as its literal, so that the return type is a union of codes
  // and not plain `string`.
  const problem = <Code extends string>(code: Code, message: string) => ({ code, message });
  if (lookup.kind === 'transport_error') {
    return problem(
      'transport_error',
      'the current room connection could not search purchases; still unresolved. Reconnect QuickBooks in Sources, then check status again.',
    );
  }
  if (lookup.kind === 'unreadable') {
    return problem(
      'unverifiable_result',
      'The purchase lookup returned no verifiable result; still unresolved.',
    );
  }
  // Comes before the `signIn` test, so that a rejected grant keeps its own code even when `signIn`
  // is set as well.
  if (lookup.kind === 'provider_error' && /\binvalid_grant\b/i.test(lookup.text)) {
    return problem(
      'invalid_grant',
      'QuickBooks rejected the saved authorization. Reauthorize QuickBooks in Sources, then check status again.',
    );
  }
  return lookup.kind === 'provider_error' && lookup.signIn
    ? problem(
        'unauthorized',
        'QuickBooks rejected this read. Reauthorize QuickBooks in Sources, then check status again.',
      )
    : problem(
        'provider_error',
        'QuickBooks purchase search returned an error. Check the QuickBooks connection in Sources, then try again.',
      );
}

const isInDoubt = ({ state }: ExpenseAction) => state === 'submitting' || state === 'outcome_unknown';

/**
 * Reads the outcome off the stored state and changes nothing. A card without an action, or with
 * one still pending approval, throws; `submitting` and `outcome_unknown` fall through to the last
 * return.
 */
function statusOf(result: RoomResult, note = ''): ExpenseStatus {
  const action = result.expenseCandidate?.action;
  if (!isExpenseCard(result) || !action || action.state === 'pending_approval')
    throw conflict('No import of this expense has been sent, so there is nothing to check.');
  if (action.state === 'confirmed') {
    const logged = renderLogged(
      result.expenseCandidate,
      action,
      quickBooksEnvironment(action.destinationConnectionId),
    );
    return { outcome: 'confirmed', message: logged + note, result };
  }
  if (action.state === 'failed_before_submission') {
    return { outcome: 'not_sent', message: 'This expense was not posted. You can import it again.', result };
  }
  const message = isCommitAtWork(action)
    ? 'This expense is still being sent to QuickBooks. Check again in a moment.'
    : `QuickBooks shows no purchase with reference ${docNumberOf(action)} yet. Check again in a few minutes. If it is still missing then, mark it as not posted and import it again.`;
  return { outcome: 'not_found', message, result };
}

/** "Check status". Changes the import only on proof. */
export async function checkExpenseStatus(
  workspaceId: string,
  programId: string,
  id: string,
): Promise<ExpenseStatus> {
  const at = { workspaceId, programId, id };
  const card = readCard(at);
  const action = card.expenseCandidate?.action;
  // A settled import is answered from the card, without a search.
  if (!action || !isInDoubt(action)) return statusOf(card);

  const docNumber = docNumberOf(action) ?? '';
  const connectionId = quickBooksStatusConnection(workspaceId, programId, action);
  // The reference would be missing from another company's books, and that empty answer could lead
  // the owner to import a second time. A card without a `companyId` skips this test.
  if (isExpenseCard(card) && card.expenseCandidate.companyId && !isReadFor(card, connectionId)) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'This import went to another QuickBooks company. Sign in to that company again before checking it.',
    );
  }
  const lookup = await findPurchasesByReference(connectionId, docNumber);
  if (lookup.kind !== 'ok') {
    const { code, message } = purchaseLookupProblem(lookup);
    const sentence = message.charAt(0).toUpperCase() + message.slice(1);
    // A failed search proves nothing, so the import keeps its state. The card is read afresh
    // because it may have changed during the wait.
    return { outcome: 'problem', code, message: sentence, result: readCard(at) };
  }

  const approved = cents(Number(purchaseOf(action.payload).TotalAmt));
  // The reference decides that the purchase exists; the total only chooses among several. With
  // 45.10 approved and purchases of 12.00 and 45.10 found, the second is taken. With 12.00 and
  // 30.00 found, the first is taken and the import still counts as confirmed.
  const found = lookup.value.find(({ TotalAmt }) => cents(TotalAmt) === approved) ?? lookup.value[0];
  if (found) {
    // Everything but the chosen purchase: with Ids 7 and 9 found and 9 chosen, the note names 7.
    // With a single match the list is empty and the note is dropped.
    const others = lookup.value.filter((purchase) => purchase !== found).map(({ Id }) => Id);
    const note = `\n\nQuickBooks has more purchases with this reference (${others.join(', ')}). Delete there what is double.`;
    const confirmed = settleImport(at, action.id, { state: 'confirmed', purchaseId: found.Id, docNumber });
    return statusOf(confirmed, others.length > 0 ? note : '');
  }

  // The run may have gone on during the search.
  const now = readCard(at).expenseCandidate?.action;
  // Another id means that the owner has gone on to a new import, of which this search says
  // nothing. A commit still at work will write down its own outcome.
  if (now?.id === action.id && !isCommitAtWork(now)) {
    // An empty search is no proof by itself. A stopped run is settled by what was stored before
    // its call, and `outcome_unknown` goes back to not sent only if the run was refused for lack
    // of its tool.
    if (now.state === 'submitting') settleStoppedCommit(at, 'run_end');
    else if (neverDispatched(now))
      settleImport(at, now.id, { state: 'failed_before_submission', error: NEVER_WENT_OUT });
  }
  return statusOf(readCard(at));
}

/** The owner's word that an import in doubt is not in the books. It counts only if QuickBooks agrees right now. */
export async function markExpenseNotPosted(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  now = Date.now(),
): Promise<ExpenseStatus> {
  const at = { workspaceId, programId, id };
  const { action } = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before marking it as not posted.',
    noExpense: 'Only an expense candidate carries an import action.',
  }).expenseCandidate;
  // `submitting` is turned away too, since its run has yet to be settled.
  if (action?.state !== 'outcome_unknown' || isCommitAtWork(action))
    throw conflict('Only an import whose outcome is unknown can be marked as not posted.');
  // Sent at 12:00:00 and marked at 12:01:30, 90,000 ms have passed and it is refused; from
  // 12:02:00 on it goes through. Without a `submittedAt` there is no wait.
  if (action.submittedAt && now - Date.parse(action.submittedAt) < SETTLING_MS) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'QuickBooks may still be saving this expense. Check its status again in two minutes.',
    );
  }
  const status = await checkExpenseStatus(workspaceId, programId, id);
  // A purchase found now overrules the owner's word, and a failed search is no agreement, so both
  // are returned as they are.
  if (status.outcome !== 'not_found') return status;
  const error = 'QuickBooks has no purchase with its reference, and you marked it as not posted.';
  return statusOf(settleImport(at, action.id, { state: 'failed_before_submission', error }));
}
