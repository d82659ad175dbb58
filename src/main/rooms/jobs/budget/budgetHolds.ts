import { eq } from 'drizzle-orm';
import { getDb, programRoomBudgets as budgets } from '#main/db/index.ts';
import { budgetCause, causeOfFailure, readRun } from '#main/engine/index.ts';
import { knowHoldCause, type NewHold } from '#main/lib/index.ts';
import { hasAnsweredLast, resolveModelForTask, vendorNameOf } from '#main/models/index.ts';
import type { RoomRow } from '../../definitions/roomBinding.ts';
import { currentRoomBudgetPeriod, readRoomBudget } from './roomBudget.ts';

export const spentRoomBudget = (roomId: string): NewHold => ({
  cause: 'room_budget',
  causeId: roomId,
  reason: "This room's budget for the month is used up.",
});

type Room = Pick<RoomRow, 'id' | 'workspaceId' | 'programId'>;

/** Why an agent's run in the room could not be paid for. */
export function costCause({ id, workspaceId, programId }: Room): NewHold | undefined {
  const { remainingCredits } = readRoomBudget({ workspaceId, programId, roomId: id });
  return budgetCause(workspaceId) ?? (remainingCredits === 0 ? spentRoomBudget(id) : undefined);
}

/** What made a run in the room fail, where that was not the run itself. `error`: what it failed with, if that is known. */
export function causeOfFailedRun(room: Room, runId: string, error?: unknown): NewHold | undefined {
  const run = readRun(runId);
  const found = costCause(room) ?? (run && causeOfFailure(run, error));
  // A service may answer others and never this run, which would be paid for again and again.
  const cause = found?.cause === 'service' ? undefined : found;
  if (cause || run?.status !== 'failed') return cause;
  const { workspaceId } = room;
  const model = resolveModelForTask('artifact_generate', { workspaceId, modelOverride: run.model });
  const vendor = model ? vendorNameOf(model) : '';
  return hasAnsweredLast(vendor) === false
    ? { cause: 'model', causeId: vendor, reason: 'The AI provider does not answer.' }
    : undefined;
}

/**
 * With a new month, or once the owner has changed the limit. What is left may still be too little for a step: then the
 * work is held anew.
 */
export const knowRoomBudget = (): (() => void) =>
  knowHoldCause('room_budget', ({ causeId, since }) => {
    const budget = getDb().select().from(budgets).where(eq(budgets.roomId, causeId)).get();
    return !budget || since < currentRoomBudgetPeriod() || budget.updatedAt > since;
  });
