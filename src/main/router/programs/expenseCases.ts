/*
 * Switches an accounting room's case queue on and off, retries or reassigns single cases, and
 * chooses the QuickBooks connection. Steps on one case take the card's id and revision, whereas
 * steps on the queue or the books need only the room.
 */
import { z } from 'zod';
import {
  availableRoomCaseOwners,
  expenseRoomQuickBooksStatus,
  reassignRoomCaseOwner,
  retryRoomCase,
  selectExpenseRoomQuickBooks,
  switchRoomCaseQueue,
} from '#main/programs/expenses/index.ts';
import { procedure } from '../procedure.ts';
import { cardAsRead } from './cards.ts';

/**
 * Picked from the card schema, so the room ids keep the same rules here as in the card procedures.
 */
const room = cardAsRead.pick({ workspaceId: true, programId: true });

/** An accounting room's queue, and the books that it posts to. */
export const expenseCaseProcedures = {
  setRoomQueueProcessing: procedure
    .input(room.extend({ enabled: z.boolean() }))
    .mutation(({ input }) => switchRoomCaseQueue(input.workspaceId, input.programId, input.enabled)),
  retryRoomCase: procedure
    .input(cardAsRead)
    .mutation(({ input }) => retryRoomCase(input.workspaceId, input.programId, input.id, input.revision)),
  roomCaseOwners: procedure
    .input(room)
    .query(({ input }) => availableRoomCaseOwners(input.workspaceId, input.programId)),
  reassignRoomCaseOwner: procedure
    .input(cardAsRead.extend({ ownerAgentId: z.string() }))
    .mutation(({ input: { workspaceId, programId, id, revision, ownerAgentId } }) =>
      reassignRoomCaseOwner(workspaceId, programId, id, revision, ownerAgentId),
    ),
  roomQuickBooksStatus: procedure
    .input(room)
    .query(({ input }) => expenseRoomQuickBooksStatus(input.workspaceId, input.programId)),
  selectRoomQuickBooks: procedure
    .input(room.extend({ connectionId: z.string() }))
    .mutation(async ({ input: { workspaceId, programId, connectionId } }) => {
      // Awaited so that the status below is read after the choice has settled. If the choice
      // fails, the caller gets that error and no status.
      await selectExpenseRoomQuickBooks(workspaceId, programId, connectionId);
      // Gives the same answer as roomQuickBooksStatus, which spares the caller a second request.
      return expenseRoomQuickBooksStatus(workspaceId, programId);
    }),
};
