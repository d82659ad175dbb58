/** The owner's approval: from an import that waits to the one run that may send it. */
import { eq } from 'drizzle-orm';
import { track } from '#main/analytics/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { recordProgramRoomActionDecision } from '#main/engine/index.ts';
import { conflict, refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programRoomIncludesAgent, roomRow } from '#main/rooms/definitions/index.ts';
import {
  resolveProgramRoomRequestScope,
  stableId,
  submitProgramRoomRequest,
} from '#main/rooms/requests/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { moneyLabel, withPriorAction, type ExpenseAction } from '#shared/expenses/index.ts';
import { programCardIsLocked, type RoomResult } from '#shared/rooms/index.ts';
import { ensureQuickBooksVendor } from '../books/reads.ts';
import { assertSameDestination, readyQuickBooksBinding } from './binding.ts';
import { withoutImport } from './closeUnposted.ts';
import { assertReadFor } from './company.ts';
import {
  expenseAsSeen,
  isExpenseCard,
  readCard,
  writeExpense,
  type CardAddress,
  type ExpenseCard,
} from './expenseCard.ts';
import { flagFromBooks } from './flagFromBooks.ts';
import {
  buildPurchasePayload,
  newVendorOf,
  pendingAction,
  purchaseAction,
  purchaseOf,
  withoutDocNumber,
} from './payload.ts';
import { createExpenseActionPlaybook } from './playbook.ts';
import { assertCandidateImportable } from './prepare.ts';
import { watchCommit } from './stoppedCommits.ts';
import { auditWrite } from './submit.ts';

/**
 * Turns an approval into the run that posts the purchase. The card is checked, the books are
 * searched for the same purchase, and the card is checked again, because it may have changed
 * during the search. Then request, run, decision and card are written in one transaction, and the
 * run starts after it. A purchase whose vendor is still to be added takes a detour: the vendor is
 * created, a new import with its id replaces the approved one, and the approval begins again with
 * the new revision.
 */
const log = createLogger('expense-import');

const CHANGED_SINCE_APPROVAL = 'This expense changed since it was approved. Prepare it again.';

/** The card with the import that waits, if it may be sent as it is now. */
function approvable(at: CardAddress, revision: number) {
  // Called before and after the wait for QuickBooks. It throws if the revision, the state of the
  // import, the company or the destination no longer fits, so what comes back may be used only
  // until the next `await`.
  const { workspaceId, programId } = at;
  const card = expenseAsSeen(at, revision, {
    changed: 'This result changed. Reload it before approving the import.',
    noExpense: 'Only an expense candidate carries an import action.',
  });
  const { action } = card.expenseCandidate;
  if (action?.state !== 'pending_approval' || programCardIsLocked(card.status))
    throw conflict('No import of this expense is waiting for approval.');
  // A twin may have flagged it while it waited.
  assertCandidateImportable(card.expenseCandidate);
  assertReadFor(at, card, readyQuickBooksBinding(workspaceId, programId).connectionId);
  assertSameDestination(workspaceId, programId, action);
  return { card, action };
}

/**
 * Answers the card as `submitting`; the outcome is written on it later. If the purchase has come into the books
 * while the card waited, nothing is sent, and the card comes back flagged. `besides` are the references of
 * purchases that the owner has approved in view of this one.
 */
export async function approveExpenseAction(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  besides?: ReadonlySet<string>,
): Promise<RoomResult> {
  const at = { workspaceId, programId, id };
  const seen = approvable(at, revision);
  const vendorToAdd = newVendorOf(seen.action.payload);
  // The books are not searched yet on this path; that happens when the approval comes back with
  // the vendor's id.
  if (vendorToAdd) return approveWithNewVendor(at, seen.card, seen.action, vendorToAdd, besides);

  const flag = await flagFromBooks(at, seen.card.expenseCandidate, 'approve it again', besides);
  // The owner approved this revision. Any change of the card during the search ends here in a
  // conflict instead of being posted unseen.
  const { card, action } = approvable(at, revision);
  // The import is taken off and the flag put on in one write, so no flagged card keeps an import
  // that could be approved.
  if (flag) return writeExpense(at, card, { ...withoutImport(card.expenseCandidate), ...flag });

  const { runId, result } = getDb().transaction(() => storeCommit(at, card, action));
  // Watched before it starts, so that even a run that ends at once has somebody looking out for
  // it. Both wait for the transaction, since the run must be stored by then.
  watchCommit(at, runId);
  executionEngine.startRun(runId);
  return result;
}

/** All of it or nothing: no run without its approval, and no approval whose card does not name the run. */
function storeCommit(at: CardAddress, card: ExpenseCard, action: ExpenseAction) {
  const { workspaceId, programId, id } = at;
  const room = roomRow(workspaceId, programId);
  if (!room) throw refusal('Open this room before approving an import.');
  const lead = card.ownerAgentId;
  // The card's own agent does the posting if it still belongs to the room; otherwise the room's
  // executor takes over.
  const agentId =
    lead && programRoomIncludesAgent(workspaceId, programId, lead) ? lead : room.executorAgentId;
  const { id: actionId, destinationConnectionId: connectionId } = action;
  const approved = purchaseAction(connectionId, action.payload);
  const { toolName } = approved;
  const roomId = room.id;
  const playbook = createExpenseActionPlaybook({ ...at, roomId, actionId, agentId, toolName, connectionId });

  const { vendor, vendorRef, amount, currency } = card.expenseCandidate;
  // The request id comes from the action, so one import stands for one request. Execution is
  // deferred because the run gets its playbook only below.
  const { request } = submitProgramRoomRequest({
    workspaceId,
    programId,
    agentId,
    clientRequestId: stableId(`expense-commit:${actionId}`),
    objective: `Post to QuickBooks: ${vendorRef?.name ?? vendor}, ${moneyLabel(amount, currency)}`,
    deferExecution: true,
    extraInputs: {
      roomWorkRole: 'expense_commit',
      roomWorkBinding: { role: 'expense_commit', roomId, roomItemId: id, ownerAgentId: agentId },
      expenseResultId: id,
      expenseActionId: actionId,
    },
  });
  const { runId } = request;
  // Makes the run of the request the one that posts: it is tied to the card and gets the playbook
  // as a snapshot. It can go unattended because the owner's decision is recorded for it in the
  // same transaction.
  getDb()
    .update(workflowRuns)
    .set({
      roomItemId: id,
      playbookId: playbook.id,
      playbookName: playbook.name,
      playbookVersion: playbook.version,
      playbookSnapshot: playbook,
      approvalPolicy: 'unattended',
      queuedAt: timestamp(),
    })
    .where(eq(workflowRuns.id, runId))
    .run();

  const scope = resolveProgramRoomRequestScope(workspaceId, runId);
  if (!scope) throw new Error('The run of an import has no request');
  const { payloadRevision } = recordProgramRoomActionDecision({
    workspaceId,
    scope,
    action: approved,
    decision: 'approved',
    mode: 'one_time',
  });
  // The decision is recorded for the payload as it is built now. If its revision is not the one on
  // the card, the throw rolls back the request, the run and the decision together.
  if (payloadRevision !== action.payloadRevision) throw conflict(CHANGED_SINCE_APPROVAL);
  // Puts the run and the request on the action, which links the card to what was started, and
  // removes an earlier error.
  const result = writeExpense(
    at,
    card,
    { action: { ...action, state: 'submitting', preparedRunId: runId, preparedRequestId: request.id } },
    { status: 'sending', error: undefined },
  );
  return { runId, result };
}

/**
 * Answers the vendor with its id, or throws a refusal that says nothing was posted. The purchase
 * itself is never sent from here.
 */
async function addVendor(workspaceId: string, connectionId: string, name: string) {
  const outcome = await ensureQuickBooksVendor(connectionId, name, () =>
    auditWrite(workspaceId, connectionId, { tool: 'create_vendor', sideEffect: 'external_write' }),
  );
  if (outcome.kind === 'ok') {
    track('program_room', 'program_room.expense_vendor_added_on_approval', { created: outcome.created });
    return outcome.vendor;
  }
  // With several vendors of that name there is no telling which is meant, so the choice goes back
  // to the owner.
  if (outcome.kind === 'ambiguous') {
    throw refusal(
      `QuickBooks has ${outcome.count} vendors named "${name}", so nothing was posted. Rename one of them in QuickBooks, or say which vendor to use, then approve it again.`,
    );
  }
  log.warn({ connectionId, text: outcome.text }, 'QuickBooks did not add a vendor');
  if (outcome.signIn) {
    throw refusal(
      `QuickBooks needs to be reconnected before "${name}" can be added as a vendor, so nothing was posted.`,
    );
  }
  // Strips the full stop so that the text fits into the parentheses: "Name in use. " becomes "Name
  // in use". If nothing is left, the parentheses are dropped as well.
  const said = outcome.text.replace(/[.\s]+$/, '');
  throw refusal(
    `QuickBooks did not add "${name}" as a vendor${said && ` (QuickBooks said: ${said})`}, so nothing was posted. Approve it again to retry: Tavrin looks for the vendor first, so it is never added twice.`,
  );
}

/** The approval passes to a new import that differs from the approved one by the vendor's id alone. */
async function approveWithNewVendor(
  at: CardAddress,
  seen: ExpenseCard,
  action: ExpenseAction,
  vendorToAdd: string,
  besides?: ReadonlySet<string>,
): Promise<RoomResult> {
  const { destinationConnectionId: connectionId, destinationCompanyLabel: companyLabel } = action;
  const { Id, DisplayName } = await addVendor(at.workspaceId, connectionId, vendorToAdd);

  // The card is read again because adding the vendor took a wait. A conflict from here on leaves
  // the new vendor in QuickBooks; only the purchase is held back.
  const card = readCard(at);
  if (!isExpenseCard(card) || card.revision !== seen.revision) {
    throw conflict(
      'This expense changed while QuickBooks was adding the vendor. Reload it before approving.',
    );
  }
  const vendorRef = { id: Id, name: DisplayName };
  // Built afresh from the card, without a document number, to be compared with what was approved.
  const payload = buildPurchasePayload({ ...card.expenseCandidate, vendorRef }, null);
  const EntityRef = { value: Id, name: DisplayName };
  const approved = { purchase: { ...purchaseOf(withoutDocNumber(action.payload)), EntityRef } };
  // The approved purchase, with the vendor filled in and its number taken out, must equal the
  // fresh one. If the amount on the card came out as 45 where 40 was approved, this is where it
  // stops.
  if (stableJson(approved) !== stableJson(payload)) throw conflict(CHANGED_SINCE_APPROVAL);

  // The approved import moves to the prior actions, and the new one waits in its place under a
  // revision of its own.
  const { revision } = writeExpense(at, card, {
    vendorRef,
    action: pendingAction(payload, { connectionId, companyLabel }, null),
    priorActions: withPriorAction(card.expenseCandidate.priorActions, action),
  });
  // Goes on with the revision just written; the old one would be refused as changed. The search of
  // the books and the second check of the card take place in this call.
  return approveExpenseAction(at.workspaceId, at.programId, at.id, revision, besides);
}
