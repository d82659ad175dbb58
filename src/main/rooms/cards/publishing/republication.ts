import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { MAY_BE_IN_QUICKBOOKS } from '#shared/expenses/expenseActions.ts';
import type { ExpenseCandidate } from '#shared/expenses/expenseCandidate.ts';
import { cardIsClosed, resultStatus, type ProposedAction, type RoomResult } from '#shared/rooms/index.ts';
import { cardOwnerWork, ownerEditedDraft, roomCardIsLocked } from '../store/ownerWork.ts';

// What survives when a card is published again. `fresh` is the card as a first publication would write it.

/** Gmail's labels are no content: reading a mail does not make it new. */
export function sameSourceContent(
  prior: RoomResult,
  sourceRevision: string | undefined,
  gmail: GmailSnapshot | undefined,
): boolean {
  if (prior.sourceRevision === sourceRevision && (sourceRevision !== undefined || !gmail)) return true;
  if (!prior.gmail || !gmail) return false;
  if (prior.gmail.contentVersion && gmail.contentVersion)
    return prior.gmail.contentVersion === gmail.contentVersion;
  return prior.gmail.threadId === gmail.threadId && prior.gmail.messageId === gmail.messageId;
}

const liveImport = (card: RoomResult) => {
  const action = card.expenseCandidate?.action;
  return action && MAY_BE_IN_QUICKBOOKS.has(action.state) ? action : null;
};

/** Why the card takes no publication, for the agent. One that did could be sent or booked a second time. */
export function republicationRefusal(prior: RoomResult, fresh: RoomResult): string | undefined {
  const isSame = sameSourceContent(prior, fresh.sourceRevision, fresh.gmail);
  // The reply that the card has sent is no new mail.
  if (cardIsClosed(prior.status) && (isSame || fresh.gmail?.facts.latestFromUser)) {
    const what = prior.status === 'deferred' ? 'set this item aside' : 'dealt with this item';
    return `Not saved: the owner has ${what}, and nothing new has come in since. Do not publish it again; in a source review it no longer needs the owner.`;
  }
  const isHeld = isSame
    ? roomCardIsLocked(prior) || cardOwnerWork(prior) === 'in_flight'
    : cardOwnerWork(prior) === 'in_flight' && !liveImport(prior);
  if (!isHeld) return undefined;
  return "Not saved: this item's card is locked by an action that is under way or waits for the owner. Do not publish it again, and do not repeat the action.";
}

/** A proposal that has run stays as it is; the others give way to the new ones. */
export function mergeProposedActions(
  stored: readonly ProposedAction[],
  fresh: readonly ProposedAction[],
): ProposedAction[] {
  const kept = stored.filter(({ status }) => status !== 'available');
  return [...kept, ...fresh.filter(({ key }) => !kept.some((action) => action.key === key))];
}

/** The owner's and the application's records on an expense, which no publication carries. */
function withHistory(prior: RoomResult, fresh: ExpenseCandidate): ExpenseCandidate {
  const before = prior.expenseCandidate;
  const isSameDoubt = before?.possibleDuplicateOf === fresh.possibleDuplicateOf;
  return {
    ...fresh,
    priorActions: before?.priorActions ?? [],
    duplicateReview: isSameDoubt ? before.duplicateReview : null,
  };
}

/** For new source content. An import that may have reached QuickBooks is never forgotten. */
export function reopenedExpenseCandidate(
  prior: RoomResult,
  fresh: ExpenseCandidate | undefined,
  sourceRevision: string | undefined,
  at: string,
): ExpenseCandidate | undefined {
  if (!fresh) return undefined;
  const action = liveImport(prior);
  const change = {
    at,
    fromSourceRevision: prior.sourceRevision ?? null,
    toSourceRevision: sourceRevision ?? null,
  };
  return { ...withHistory(prior, fresh), action, sourceChangedAfterImport: action && change };
}

/** `isAskedFor`: the run is about this card, so the owner wants it written anew. */
export function republished(
  prior: RoomResult,
  fresh: RoomResult,
  { at, isAskedFor }: { at: string; isAskedFor: boolean },
): RoomResult {
  const card: RoomResult = {
    ...fresh,
    ownerAgentId: prior.ownerAgentId ?? fresh.ownerAgentId,
    workSessionId: prior.workSessionId ?? fresh.workSessionId,
    reasonKey: prior.reasonKey,
    actionReceipts: prior.actionReceipts,
    proposedActions: mergeProposedActions(prior.proposedActions, fresh.proposedActions),
  };
  if (!sameSourceContent(prior, fresh.sourceRevision, fresh.gmail)) return withNewContent(prior, card, at);

  const { values, sourceRevision, lastResolution, draftFor, sourceClosed, error, receipt } = prior;
  const next: RoomResult = {
    ...card,
    values,
    sourceRevision,
    lastResolution,
    draftFor,
    sourceClosed,
    error,
    receipt,
    vendorCreationRequested: prior.vendorCreationRequested,
    vendorAddedOnApproval: prior.vendorAddedOnApproval,
    sourceItemId: prior.sourceItemId ?? fresh.sourceItemId,
    gmail: fresh.gmail ?? prior.gmail,
    connectionId: fresh.connectionId ?? prior.connectionId,
    lastSeenWorkSessionId: fresh.lastSeenWorkSessionId ?? prior.lastSeenWorkSessionId,
    expenseCandidate: fresh.expenseCandidate && {
      ...withHistory(prior, fresh.expenseCandidate),
      sourceRevision: sourceRevision ?? '',
    },
    // A review that passes by must not write over what the owner has typed.
    ...(!isAskedFor && ownerEditedDraft(prior) && { draft: prior.draft, roomDraftHash: prior.roomDraftHash }),
  };
  return { ...next, status: resultStatus(next) };
}

function withNewContent(prior: RoomResult, card: RoomResult, at: string): RoomResult {
  const expenseCandidate = reopenedExpenseCandidate(prior, card.expenseCandidate, card.sourceRevision, at);
  const next = { ...card, expenseCandidate };
  const action = expenseCandidate?.action;
  if (!action) return next;
  if (action.state === 'confirmed') {
    const receipt = action.providerReference?.purchaseId ?? prior.receipt;
    return { ...next, status: 'completed', reviewed: true, receipt };
  }
  if (action.state === 'submitting') return { ...next, status: 'sending', receipt: prior.receipt };
  return { ...next, status: 'unconfirmed', receipt: prior.receipt, error: action.error ?? prior.error };
}
