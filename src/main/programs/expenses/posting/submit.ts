/** `submit_expense_action`: the one place from which a purchase leaves for QuickBooks. */
import { track } from '#main/analytics/index.ts';
import { mcpBridge, ToolCallRefusedError } from '#main/connections/index.ts';
import type { RoomScope } from '#main/contracts/agents.ts';
import { auditTrail, getDb, timestamp } from '#main/db/index.ts';
import { consumeProgramRoomOneTimeApproval, evaluateProgramRoomActionAuthority } from '#main/engine/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { waitWhileReconnecting, type ToolExecutionContext } from '#main/tools/index.ts';
import { docNumberOf, type ExpenseAction } from '#shared/expenses/index.ts';
import { textOf } from '#shared/isRecord.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { quickBooksSaid, readPurchaseCreate, type Dispatched } from '../books/answers.ts';
import { quickBooksToolArgs } from '../books/reads.ts';
import { assertSameDestination } from './binding.ts';
import { isReadFor, OTHER_COMPANY } from './company.ts';
import {
  isExpenseCard,
  readCard,
  settleImport,
  writeExpense,
  type CardAddress,
  type ImportOutcome,
} from './expenseCard.ts';
import { CREATE_PURCHASE, purchaseAction, purchaseOf } from './payload.ts';

/**
 * Ties one run to one import on one card. `boundImport` holds these ids against the stored card
 * before anything is sent.
 */
interface Commit {
  at: CardAddress;
  runId: string;
  actionId: string;
  scope: RoomScope;
}

/**
 * Ids of the imports whose call is under way. It lives in memory only, so after a restart it is
 * empty and the stored `submittedAt` has to tell whether a call may have gone out.
 */
const awaitingAnswer = new Set<string>();

/** This process has sent the import, and will write down whatever comes back. */
export const isAwaitingAnswer = (actionId: string): boolean => awaitingAnswer.has(actionId);

/** Before the write leaves. Fails when it cannot be recorded. */
export function auditWrite(
  workspaceId: string,
  connectionId: string,
  details: { tool: string; sideEffect: SideEffectType },
  runId: string | null = null,
): void {
  // The entry is made ahead of the call, so `success` speaks of the write being let out and not of
  // what QuickBooks answered.
  auditTrail.auditStrict(workspaceId, {
    action: 'external.write',
    outcome: 'success',
    objectType: 'connection',
    objectId: connectionId,
    objectName: connectionRow(connectionId)?.name ?? 'QuickBooks',
    runId,
    details,
  });
}

/**
 * Binds the run to its card, waits for the connection, claims the approval, sends, and settles the
 * card with the outcome. The entry comes from the run's inputs and the stored card, so the caller
 * has no arguments with which to change it.
 */
export async function submitExpenseAction({
  workspaceId,
  task: { runId, roomScope: scope, runInputs },
  signal,
}: ToolExecutionContext): Promise<{ status: string; error?: string }> {
  const [id, actionId] = [textOf(runInputs?.expenseResultId), textOf(runInputs?.expenseActionId)];
  if (!runId || !scope || !id || !actionId)
    throw new Error('This approved expense run has no durable room authority.');
  const commit = { at: { workspaceId, programId: scope.programId, id }, runId, actionId, scope };

  // An approval may have outlived the process, and the connections come back after the runs.
  await waitWhileReconnecting(boundImport(commit).action.destinationConnectionId, signal && { signal });
  // Bound a second time because the card may have changed during the wait. A failure here throws
  // and leaves the card as it is.
  const bound = boundImport(commit);
  let refusal: ImportOutcome | undefined;
  // A purchase may already exist from the earlier call, so this one is not sent, and the outcome
  // is unknown rather than failed.
  if (bound.action.submittedAt) {
    refusal = { state: 'outcome_unknown', error: 'This import was sent once already. Check its status.' };
  } else {
    try {
      // The last point at which stopping the run holds the purchase back; the approval is still
      // unspent.
      if (signal?.aborted) throw new Error('Commit cancelled before dispatch.');
      claim(commit, bound);
    } catch (error) {
      // Whatever `claim` throws comes before the call, so it is certain that nothing went out.
      refusal = { state: 'failed_before_submission', error: quickBooksSaid(error) };
    }
  }
  const outcome = refusal ?? (await send(bound.action));

  // The card's own state is reported when it still carries this action; otherwise the run reports
  // the outcome it got itself.
  const settled = settleImport(commit.at, actionId, outcome).expenseCandidate?.action;
  // A status check may have been quicker, and the owner may even have gone on from there.
  const { state: status, error } = settled?.id === actionId ? settled : { error: null, ...outcome };
  if (status === 'outcome_unknown')
    track('program_room', 'program_room.expense_outcome_unknown', { source: 'submission' });
  return { status, ...(error && { error }) };
}

/**
 * All the ids and the state must match, so a run left over from an earlier import cannot send the
 * card's present one.
 */
function boundImport({ at, runId, actionId, scope }: Commit) {
  const card = readCard(at);
  const action = card.expenseCandidate?.action;
  if (
    !isExpenseCard(card) ||
    action?.id !== actionId ||
    action.state !== 'submitting' ||
    action.preparedRunId !== runId ||
    action.preparedRequestId !== scope.requestId
  ) {
    throw new Error('This expense action is not bound to the approved commit run.');
  }
  return { card, action };
}

/** Spends the approval and notes the sending in one write, so that `submittedAt` tells after any crash. */
function claim({ at, runId, scope }: Commit, { card, action }: ReturnType<typeof boundImport>): void {
  const { workspaceId, programId } = at;
  const connectionId = action.destinationConnectionId;
  // These tests stand ahead of the transaction, so that failing one does not cost the owner the
  // approval.
  if (!mcpBridge.isConnected(connectionId))
    throw new Error('QuickBooks is not connected. Reconnect it in Sources, then import again.');
  if (!mcpBridge.getToolsForConnection(connectionId).some(({ name }) => name === CREATE_PURCHASE))
    throw new Error('This QuickBooks connection may not post. Enable create_purchase, then import again.');
  if (!isReadFor(card, connectionId)) throw new Error(OTHER_COMPANY);
  assertSameDestination(workspaceId, programId, action);

  // Built from the same stored payload that `send` passes on, so the approval is sought for the
  // very entry that leaves.
  const request = { workspaceId, scope, action: purchaseAction(connectionId, action.payload) };
  // A throw in any step undoes them together: the approval stays unspent and `submittedAt` stays
  // empty, which lets `neverDispatched` tell that there was no call.
  getDb().transaction(() => {
    const { oneTimeDecisionId: decisionId } = evaluateProgramRoomActionAuthority(request);
    if (!decisionId || !consumeProgramRoomOneTimeApproval({ ...request, decisionId }))
      throw new Error('No approval covers exactly this entry. Import it again.');
    auditWrite(workspaceId, connectionId, { tool: CREATE_PURCHASE, sideEffect: 'financial' }, runId);
    writeExpense(at, card, { action: { ...action, submittedAt: timestamp() } });
  });
}

/** Without the run's signal: stopping cannot call the purchase back, and would only lose the answer. */
async function send(action: ExpenseAction): Promise<ImportOutcome> {
  const args = quickBooksToolArgs({ purchase: purchaseOf(action.payload) });
  // Added before the call, so that `settleStoppedCommit` leaves the card alone if the run ends
  // while the answer is on its way.
  awaitingAnswer.add(action.id);
  // Both handlers return a value, so a failed call does not throw here and the id is taken out of
  // the set either way.
  const dispatched = await mcpBridge
    .callToolDetailed(action.destinationConnectionId, CREATE_PURCHASE, args)
    .then(
      ({ content, isError }): Dispatched => ({ ok: true, result: content, isError }),
      (error: unknown): Dispatched => ({ ok: false, error }),
    );
  awaitingAnswer.delete(action.id);
  const wasRefusedHere = !dispatched.ok && dispatched.error instanceof ToolCallRefusedError;
  const created = readPurchaseCreate(dispatched, docNumberOf(action) ?? '', wasRefusedHere);
  if (created.kind === 'created') return { ...created, state: 'confirmed' };
  // Only a sure `not_sent` opens the way to another import. Any other answer without a purchase
  // stays in doubt, because importing again could post the expense twice.
  return {
    state: created.kind === 'not_sent' ? 'failed_before_submission' : 'outcome_unknown',
    error: created.text,
  };
}
