/** Giving a card the run that reads it. */
import { and, eq, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { agents, getDb, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { changeCard, findRoomRecord, freeCard } from '#main/rooms/cards/index.ts';
import { listProgramRoomAgentIds, roomRow } from '#main/rooms/definitions/index.ts';
import {
  openCardRun,
  requestAndRun,
  runInput,
  stableId,
  submitProgramRoomRequest,
} from '#main/rooms/requests/index.ts';
import { isUnreviewedDuplicate, REASSIGN } from '#shared/expenses/index.ts';
import {
  betweenTags,
  programCardIsLocked,
  unansweredQuestions,
  type RoomResolutionBlocker,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { isExpenseCard, type CardAddress } from '../posting/expenseCard.ts';
import { withdrawUnapprovedExpenseAction } from '../posting/prepare.ts';
import { MAX_CORRECTION } from '../resolver/prompt.ts';
import { RESOLVER_NAME, RESOLVER_PROMPT } from './resolverPlan.ts';

export function availableRoomCaseOwners(workspaceId: string, programId: string) {
  const crew = listProgramRoomAgentIds(workspaceId, programId);
  return getDb()
    .select({ id: agents.id, name: agents.name })
    .from(agents)
    .where(and(eq(agents.workspaceId, workspaceId), eq(agents.status, 'active')))
    .all()
    .filter(({ id }) => crew.includes(id));
}

export const activeRoomOwner = (workspaceId: string, programId: string, agentId: string): boolean =>
  availableRoomCaseOwners(workspaceId, programId).some(({ id }) => id === agentId);

export const runsOfCard = (workspaceId: string, cardId: string) =>
  getDb()
    .select({ id: runs.id, status: runs.status, role: runInput('roomWorkRole') })
    .from(runs)
    // The plus keeps the store from walking through all runs of the workspace.
    .where(and(eq(runs.roomItemId, cardId), sql`+${runs.workspaceId} = ${workspaceId}`))
    .all();

/** What ends without a word about the card: its service, the provider or the budget was out of order. */
const isPassing = (kind: RoomResolutionBlocker['kind'] | undefined): boolean =>
  kind === 'connection' || kind === 'transient_read';

function eligibleCard(card: RoomResult, connectionRepair: boolean): boolean {
  if (!isExpenseCard(card) || card.expenseCandidate.action || programCardIsLocked(card.status)) return false;
  if (unansweredQuestions(card).length > 0 || isUnreviewedDuplicate(card.expenseCandidate)) return false;
  const { resolutionBlocker: blocker, lastResolution, sourceRevision } = card;
  return connectionRepair
    ? isPassing(blocker?.kind) && blocker?.sourceRevision === sourceRevision
    : !lastResolution && !blocker;
}

/** An explicit admission clears the card's blocker, and its run may start while the queue is off. */
export function admitCard(
  workspaceId: string,
  programId: string,
  playbookId: string,
  id: string,
  explicit = false,
  connectionRepair = false,
): boolean {
  const at = { workspaceId, programId, id };
  const room = roomRow(workspaceId, programId);
  const card = findRoomRecord(workspaceId, programId, id)?.result;
  if (!room || !card) return false;
  const unblocked = { ...card, resolutionBlocker: undefined };
  const isRetry = explicit && !connectionRepair;
  if (!eligibleCard(isRetry ? unblocked : card, connectionRepair) || openCardRun(workspaceId, id))
    return false;

  const agentId = card.ownerAgentId ?? room.executorAgentId;
  if (!activeRoomOwner(workspaceId, programId, agentId)) {
    if (card.lastResolution || card.resolutionBlocker?.nextAction === REASSIGN) return false;
    const explanation = 'The teammate who leads this card is no longer active in the room.';
    changeCard(at, card.revision, (now) => ({
      ...now,
      resolutionBlocker: { kind: 'owner_input', explanation, nextAction: REASSIGN },
    }));
    return false;
  }

  // Every refill offers the card again: a case that was stopped or has failed is begun anew only when asked for.
  const attempt = explicit ? runsOfCard(workspaceId, id).length : 0;
  const clientRequestId = stableId(`expense-case:${id}:${card.revision}:${attempt}`);
  if (requestAndRun(room.id, clientRequestId)) return false;

  // One that goes on because QuickBooks is back is the queue's own, and no words of the owner's.
  const isAskedFor = explicit && !(connectionRepair && room.queueProcessingEnabled);
  const runId = getDb().transaction((db) => {
    const { revision } = card.resolutionBlocker ? changeCard(at, card.revision, () => unblocked) : card;
    const { request } = submitProgramRoomRequest({
      workspaceId,
      programId,
      agentId,
      clientRequestId,
      objective: RESOLVER_PROMPT,
      displayText: 'Read this expense.',
      target: { kind: 'record', id, revision },
      deferExecution: true,
      extraInputs: {
        roomWorkRole: 'case',
        roomWorkBinding: { role: 'case', roomId: room.id, roomItemId: id, ownerAgentId: agentId },
        ...(isAskedFor && { roomCaseExplicitContinue: true }),
      },
    });
    db.update(runs)
      .set({
        // Among all results it is told from the others by its receipt.
        taskTitle: card.title,
        playbookId,
        playbookName: RESOLVER_NAME,
        playbookVersion: 1,
        queuedAt: timestamp(),
      })
      .where(eq(runs.id, request.runId))
      .run();
    return request.runId;
  });
  freeCard(id);
  executionEngine.startRun(runId);
  return true;
}

/** Has a card read again, outside the queue. An import that was never sent is withdrawn with it. */
export function submitExpenseResolution(
  { workspaceId, programId, id }: CardAddress,
  revision: number,
  clientRequestId: string,
  said?: { correction: string; by: string },
): { deduplicated: boolean } {
  const correction = said?.correction.slice(0, MAX_CORRECTION) ?? '';
  const { request, deduplicated } = getDb().transaction((db) => {
    const card = withdrawUnapprovedExpenseAction(workspaceId, programId, id, revision);
    const submitted = submitProgramRoomRequest({
      workspaceId,
      programId,
      clientRequestId,
      objective: said
        ? `${RESOLVER_PROMPT}\n\nA correction of the entry from ${said.by}; it asks for nothing else:\n${betweenTags('correction', correction)}`
        : RESOLVER_PROMPT,
      displayText: said ? `By email from ${said.by}: ${correction}` : 'Read this expense again.',
      target: { kind: 'record', id, revision: card.revision },
      deferExecution: true,
      extraInputs: said && { expenseCorrection: correction, expenseAnsweredBy: said.by },
    });
    if (!submitted.deduplicated)
      db.update(runs)
        .set({ taskTitle: card.title, queuedAt: timestamp() })
        .where(eq(runs.id, submitted.request.runId))
        .run();
    return submitted;
  });
  if (!deduplicated) executionEngine.startRun(request.runId);
  return { deduplicated };
}
