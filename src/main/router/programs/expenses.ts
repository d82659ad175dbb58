/*
 * Takes an expense card through preparing, approving, checking and correcting its entry in
 * QuickBooks. Steps on one card at a known revision mostly go through onCard. Preparing all that
 * is ready needs just the room, and checking the status leaves the revision out. Choices can be
 * applied with an optional prepare flag, which is handed on in an options object.
 */
import { z } from 'zod';
import {
  applyExpenseChoices,
  approveExpenseAction,
  approveExpenses,
  checkExpenseStatus,
  clearExpenseDuplicateFlag,
  markExpenseNotPosted,
  prepareExpenseAction,
  prepareReadyExpenses,
  startNewExpenseImport,
  withdrawUnapprovedExpenseAction,
} from '#main/programs/expenses/index.ts';
import { cardAnswersSchema } from '#shared/rooms/index.ts';
import { procedure } from '../procedure.ts';
import { cardAsRead, onCard } from './cards.ts';

/**
 * approveExpenses adds a list of cards, each with its own revision: [{ id: 'a', revision: 2 }, {
 * id: 'b', revision: 5 }] passes, an empty list is refused, and a repeated id is not filtered out
 * here.
 */
const room = cardAsRead.pick({ workspaceId: true, programId: true });

/** An expense's way into QuickBooks. */
export const expenseProcedures = {
  prepareExpenseAction: onCard(prepareExpenseAction),
  approveExpenseAction: onCard(approveExpenseAction),
  clearExpenseDuplicateFlag: onCard(clearExpenseDuplicateFlag),
  withdrawUnapprovedExpenseAction: onCard(withdrawUnapprovedExpenseAction),
  startNewExpenseImport: onCard(startNewExpenseImport),
  prepareReadyExpenses: procedure
    .input(room)
    .mutation(({ input }) => prepareReadyExpenses(input.workspaceId, input.programId)),
  approveExpenses: procedure
    .input(room.extend({ cards: z.array(cardAsRead.pick({ id: true, revision: true })).min(1) }))
    .mutation(({ input }) => approveExpenses(input.workspaceId, input.programId, input.cards)),
  applyExpenseChoices: procedure
    .input(cardAsRead.extend({ picks: cardAnswersSchema, prepare: z.boolean().optional() }))
    .mutation(({ input: { workspaceId, programId, id, revision, picks, prepare } }) =>
      applyExpenseChoices(workspaceId, programId, id, revision, picks, { prepare }),
    ),
  checkExpenseStatus: procedure
    .input(cardAsRead.omit({ revision: true }))
    .mutation(({ input }) => checkExpenseStatus(input.workspaceId, input.programId, input.id)),
  markExpenseNotPosted: procedure
    .input(cardAsRead)
    .mutation(({ input }) =>
      markExpenseNotPosted(input.workspaceId, input.programId, input.id, input.revision),
    ),
};
