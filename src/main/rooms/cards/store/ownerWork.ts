import { createHash } from 'node:crypto';
import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { hasPreparedExpenseAction } from '#shared/expenses/index.ts';
import { cardIsClosed, programCardIsLocked, type RoomResult } from '#shared/rooms/roomResult.ts';
import { ACTIVE_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { programRoomIncludesAgent } from '../../definitions/roomAgents.ts';

/** A run in one of these will still write to its card. An interrupted one does so only when it is resumed. */
export const WORKING_RUN_STATUSES: readonly RunStatus[] = [...ACTIVE_RUN_STATUSES, 'paused'];

/** The card that a run is bound to, spelled as the table's index spells it. */
export const BOUND_CARD_ID = `CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomResultUpdate.id' END`;

export type CardOwnerWork = 'in_flight' | 'edited' | null;

export const roomDraftHashOf = (draft: string): string =>
  createHash('sha256').update(draft).digest('hex').slice(0, 32);

export const ownerEditedDraft = ({ roomDraftHash, draft }: RoomResult): boolean =>
  roomDraftHash !== undefined && roomDraftHash !== roomDraftHashOf(draft);

/**
 * Who leads the card. A teammate who has left the room leads none, or the owner could answer the card no more; who
 * goes on with an expense is the owner's choice.
 */
export const leadOfCard = (
  workspaceId: string,
  programId: string,
  { ownerAgentId, workType }: RoomResult,
): string | undefined =>
  workType === 'expense_candidate' ||
  (ownerAgentId && programRoomIncludesAgent(workspaceId, programId, ownerAgentId))
    ? ownerAgentId
    : undefined;

/** Such a card takes no edit, answer, defer, complete or acknowledge. */
export const roomCardIsLocked = (card: RoomResult): boolean =>
  programCardIsLocked(card.status) || hasPreparedExpenseAction(card);

/** What would be lost if the card were closed under the owner. */
export function cardOwnerWork(card: RoomResult): CardOwnerWork {
  const isInDoubt = ({ status }: { status: string }) =>
    status === 'sending' || status === 'executing' || status === 'unconfirmed';
  if (isInDoubt(card) || card.proposedActions.some(isInDoubt)) return 'in_flight';
  if (cardIsClosed(card.status)) return null;
  const hasAnswer = Object.values(card.values).some((answer) => answer.trim());
  return card.reviewed || hasAnswer || ownerEditedDraft(card) ? 'edited' : null;
}

/** `answers`: the run rewrites the card from the owner's answers. `queuedAt`: null once it has started. */
export function cardLiveRun(
  workspaceId: string,
  cardId: string,
): { answers: boolean; queuedAt: string | null } | undefined {
  const run = getDb()
    .select({
      status: workflowRuns.status,
      queuedAt: workflowRuns.queuedAt,
      startTime: workflowRuns.startTime,
      answers: sql<unknown>`inputs ->> '$.roomCardAnswers'`,
    })
    .from(workflowRuns)
    .where(
      and(
        eq(sql.raw(BOUND_CARD_ID), cardId),
        // The plus keeps SQLite from taking the workspace's index, which would read every run.
        eq(sql`+${workflowRuns.workspaceId}`, workspaceId),
        inArray(sql`+${workflowRuns.status}`, [...WORKING_RUN_STATUSES]),
      ),
    )
    .get();
  if (!run) return undefined;
  return {
    answers: Boolean(run.answers),
    queuedAt: run.status === 'queued' ? (run.queuedAt ?? run.startTime) : null,
  };
}

/** For a whole list of cards: few have a run, and only those need be asked about. */
export function cardsWithLiveRun(workspaceId: string): Set<string> {
  const runs = getDb()
    .select({ cardId: sql<string | null>`${sql.raw(BOUND_CARD_ID)}` })
    .from(workflowRuns)
    .where(
      and(
        eq(sql`+${workflowRuns.workspaceId}`, workspaceId),
        inArray(workflowRuns.status, [...WORKING_RUN_STATUSES]),
      ),
    )
    .all();
  return new Set(runs.flatMap(({ cardId }) => cardId ?? []));
}

/** As `cardOwnerWork`; a run that works on an open card counts as in flight too. */
export function cardOwnerWorkNow(workspaceId: string, id: string, card: RoomResult): CardOwnerWork {
  if (!cardIsClosed(card.status) && cardLiveRun(workspaceId, id)) return 'in_flight';
  return cardOwnerWork(card);
}
