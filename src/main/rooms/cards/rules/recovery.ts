/*
 * Puts a card back to work after its QuickBooks connection was repaired. `recoverRoomItem` checks
 * the account first, then looks for an earlier request under a derived id, and answers with that
 * one if it exists. Otherwise `assertRecoverableRoomItem` judges the card, and one transaction
 * clears the blocker and stores the new request with its run. The run is started after that
 * transaction has returned.
 */
import { eq } from 'drizzle-orm';
import { getConnectionCredential, QUICKBOOKS_REALM_ID } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { conflict, ServiceError } from '#main/lib/index.ts';
import { hasPreparedExpenseAction } from '#shared/expenses/index.ts';
import { programCardIsLocked, type RoomResult } from '#shared/rooms/roomResult.ts';
import type { ProgramRoomRequest } from '#shared/rooms/roomRequest.ts';
import { programRoomIncludesAgent } from '../../definitions/roomAgents.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { connectedAccountId } from '../../requests/caseQueue.ts';
import { openCardRun, requestAndRun } from '../../requests/requestRows.ts';
import { toProgramRoomRequest } from '../../requests/servedRequest.ts';
import { stableId } from '../../requests/stableId.ts';
import { submitProgramRoomRequest } from '../../requests/submitRequest.ts';
import { changeRoomRecord, getRoomRecord } from '../store/records.ts';

/** Takes up a card again that a lost QuickBooks connection has blocked. */

const RESUME_OBJECTIVE =
  'QuickBooks has been reconnected. Go on resolving this card from its source and the answers saved on it, then publish it again. Look in QuickBooks for what an earlier attempt may have created before you create anything.';

/**
 * Reads the card as stored and throws a conflict at the first check that fails. It writes nothing,
 * so a refused card keeps its blocker.
 */
export function assertRecoverableRoomItem(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  blockedRunId: string,
  defaultOwnerAgentId?: string,
): RoomResult {
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  const blocker = card.resolutionBlocker;
  if (card.revision !== revision) throw conflict('This card changed. Reload it before reconnecting.');
  // The run id must match too: a card that a later run has blocked again refuses a resumption
  // meant for the earlier block.
  if (blocker?.kind !== 'connection' || blocker.runId !== blockedRunId) {
    throw conflict('This card is not waiting on a QuickBooks connection repair.');
  }
  // Two missing source revisions count as equal, so a card without one passes.
  if (blocker.sourceRevision !== card.sourceRevision) {
    throw conflict('The source changed. Review this card before resuming.');
  }
  if (hasPreparedExpenseAction(card) || programCardIsLocked(card.status)) {
    throw conflict('This card has a saved action or is no longer active. Review it before resuming.');
  }
  // The fallback applies only to a null or undefined owner. A named owner who is no longer in the
  // room is refused, not replaced.
  const lead = card.ownerAgentId ?? defaultOwnerAgentId;
  if (!lead || !programRoomIncludesAgent(workspaceId, programId, lead)) {
    throw conflict('The card lead is unavailable. Reassign it before continuing.');
  }
  // An interrupted run does not stand in the way; an open run in another state does.
  const open = openCardRun(workspaceId, id);
  if (open && open.status !== 'interrupted') throw conflict('The room is already resolving this card.');
  return card;
}

/** The same for the same resumption, so that asking twice is one request. */
export function recoveryClientRequestId(
  cardId: string,
  blockedRunId: string,
  connectionId: string,
  realmId: string,
): string {
  // Encoding the parts as a JSON array keeps their borders: "a", "bc" and "ab", "c" give different
  // text. The card's revision is left out, so a repeat with another revision still finds the first
  // request.
  return stableId(JSON.stringify([cardId, blockedRunId, connectionId, realmId]));
}

export function recoverRoomItem(input: {
  workspaceId: string;
  programId: string;
  id: string;
  revision: number;
  blockedRunId: string;
  /** The account that the owner has reconnected. */
  connectionId: string;
}): { request: ProgramRoomRequest; deduplicated: boolean } {
  const { workspaceId, programId, id, revision, blockedRunId, connectionId } = input;
  const room = roomRow(workspaceId, programId);
  const isRoomAccount = connectedAccountId(workspaceId, programId) === connectionId;
  // The credential is read only when the given account is the one connected to the room; otherwise
  // this is false and the call ends below.
  const realmId = isRoomAccount && getConnectionCredential(connectionId, QUICKBOOKS_REALM_ID);
  if (!room || !realmId) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'Reconnect this QuickBooks account and select it in the room’s Sources, then resume the card.',
    );
  }
  const clientRequestId = recoveryClientRequestId(id, blockedRunId, connectionId, realmId);
  // This has to come before the card is checked. The first resumption removes the blocker, so a
  // repeat would otherwise fail with a conflict instead of getting its request back.
  const earlier = requestAndRun(room.id, clientRequestId);
  if (earlier)
    return { request: toProgramRoomRequest(earlier.request, earlier.run, programId), deduplicated: true };

  assertRecoverableRoomItem(workspaceId, programId, id, revision, blockedRunId, room.executorAgentId);
  // The blocker goes only together with the work that takes its place.
  const request = getDb().transaction((db) => {
    const card = changeRoomRecord(workspaceId, programId, id, revision, (now) => ({
      ...now,
      resolutionBlocker: undefined,
    }));
    // The target carries the revision that the change above returned, not the one the caller
    // passed in.
    const { request: stored } = submitProgramRoomRequest({
      workspaceId,
      programId,
      clientRequestId,
      objective: RESUME_OBJECTIVE,
      displayText: 'QuickBooks is reconnected. Please go on with this card.',
      target: { kind: 'record', id, revision: card.revision },
      deferExecution: true,
    });
    db.update(workflowRuns).set({ queuedAt: timestamp() }).where(eq(workflowRuns.id, stored.runId)).run();
    return stored;
  });
  // Started outside the transaction, so that a rollback cannot leave a run going whose rows do not
  // exist.
  executionEngine.startRun(request.runId);
  return { request, deduplicated: false };
}
