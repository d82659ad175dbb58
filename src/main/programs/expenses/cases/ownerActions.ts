/** What the owner does about a case that has stopped: trying again, or giving it another lead. */
import { and, eq, inArray, isNull } from 'drizzle-orm';
import {
  getDb,
  programRoomActionDecisions as decisions,
  programRoomRequests as requests,
  runSteps,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { conflict, refusal } from '#main/lib/index.ts';
import { changeCard } from '#main/rooms/cards/index.ts';
import { getProgramRoomQueueState } from '#main/rooms/requests/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { REASSIGN } from '#shared/expenses/index.ts';
import { programCardIsLocked, type RoomResult } from '#shared/rooms/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { isExpenseCard, readCard } from '../posting/expenseCard.ts';
import { activeRoomOwner, admitCard, runsOfCard } from './admission.ts';
import { ensureResolverPlan } from './resolverPlan.ts';

const NOT_ADOPTED = 'This room has not adopted case processing.';
export const UNCERTAIN_OUTCOME =
  'This card has a saved action or uncertain QuickBooks outcome. Review that outcome before retrying.';
/**
 * A completed run is left out on purpose of both checks below: it forbids a retry, while a
 * reassignment names it separately and lets it pass.
 */
const CAME_TO_NOTHING: ReadonlySet<RunStatus> = new Set(['failed', 'completed_with_errors', 'cancelled']);

/**
 * Either a saved action or an earlier resolution is enough, whatever the status. A card with
 * neither is past its case only when its status is locked.
 */
const isPastItsCase = (card: RoomResult): boolean =>
  Boolean(card.expenseCandidate?.action ?? card.lastResolution) || programCardIsLocked(card.status);

/**
 * Works with the queue switched off too, as it asks only whether the room has adopted it. The
 * checks go from room to card to runs, and nothing is admitted until all have passed.
 */
export function retryRoomCase(workspaceId: string, programId: string, id: string, revision: number) {
  const room = roomRow(workspaceId, programId);
  if (!room) throw refusal('Open this room before retrying a card.');
  if (!room.queueAdopted) throw refusal(NOT_ADOPTED);
  const card = readCard({ workspaceId, programId, id });
  if (card.revision !== revision) throw conflict('This card changed. Reload it before retrying.');
  if (isPastItsCase(card) || card.resolutionBlocker?.kind === 'unconfirmed_external_write')
    throw conflict(UNCERTAIN_OUTCOME);
  // Only runs in the case role count. After one failed and one cancelled case a retry may go on,
  // but a single queued or completed one refuses it.
  if (runsOfCard(workspaceId, id).some(({ role, status }) => role === 'case' && !CAME_TO_NOTHING.has(status)))
    throw conflict('This card already has an open or completed case attempt. Continue that attempt instead.');
  if (!admitCard(workspaceId, programId, ensureResolverPlan(workspaceId, programId), id, true))
    throw refusal('This case could not be admitted. Check its saved answers, owner, and room access.');
  return getProgramRoomQueueState(workspaceId, programId);
}

/** A run that was cut off has its events only on its steps. */
function calledQuickBooksWrite(runIds: string[]): boolean {
  // Looks at both logs, and takes a missing log as no events. The call itself counts, whatever
  // came of it, because a failed call may still have written to the books. The pattern also
  // matches a longer tool name that contains either word.
  const db = getDb();
  return [
    ...db.select({ events: runs.eventLogJson }).from(runs).where(inArray(runs.id, runIds)).all(),
    ...db.select({ events: runSteps.eventLog }).from(runSteps).where(inArray(runSteps.runId, runIds)).all(),
  ].some(({ events }) =>
    events?.some(
      (event) => event.type === 'tool_call' && /create_vendor|create_purchase/.test(String(event.tool)),
    ),
  );
}

/**
 * Gives the card a new lead only if it is blocked for want of one. The card must be at the given
 * revision, have no attempt under way and no QuickBooks write called in an earlier run.
 */
export function reassignRoomCaseOwner(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  ownerAgentId: string,
): RoomResult {
  if (!roomRow(workspaceId, programId)?.queueAdopted) throw refusal(NOT_ADOPTED);
  if (!activeRoomOwner(workspaceId, programId, ownerAgentId))
    throw refusal('Choose an active teammate in this room.');
  const at = { workspaceId, programId, id };
  const card = readCard(at);
  if (card.revision !== revision) throw conflict('This card changed. Reload it before changing its lead.');
  const blocker = card.resolutionBlocker;
  const waitsForLead = blocker?.kind === 'owner_input' && blocker.nextAction === REASSIGN;
  if (!waitsForLead || isPastItsCase(card) || !isExpenseCard(card))
    throw conflict('This card is not waiting for a safe lead reassignment.');
  const attempts = runsOfCard(workspaceId, id);
  // Runs of every role count here, unlike in the retry, since any of them may still act for the
  // old lead.
  if (attempts.some(({ status }) => status !== 'completed' && !CAME_TO_NOTHING.has(status)))
    throw conflict('Stop the current case attempt before changing its lead.');
  const runIds = attempts.map((run) => run.id);
  if (calledQuickBooksWrite(runIds))
    throw conflict('Check the QuickBooks vendor or purchase outcome before changing this lead.');

  // Both writes belong together: if changing the card throws, the approvals are not used up
  // either.
  return getDb().transaction((db) => {
    // What the owner allowed the old lead does not pass to the new one.
    const ofCard = db.select({ id: requests.id }).from(requests).where(inArray(requests.runId, runIds));
    // Only approvals not yet used are marked as consumed. Other decisions, and approvals already
    // spent, keep their record.
    db.update(decisions)
      .set({ consumedAt: timestamp() })
      .where(
        and(
          inArray(decisions.requestId, ofCard),
          eq(decisions.decision, 'approved'),
          isNull(decisions.consumedAt),
        ),
      )
      .run();
    // Without its blocker the card meets the condition of a plain refill again, so a queue that is
    // switched on can read it under the new lead.
    return changeCard(at, revision, (now) => ({ ...now, ownerAgentId, resolutionBlocker: undefined }));
  });
}
