import { z } from 'zod';
import {
  applyExpenseChoices,
  approveExpenseAction,
  checkExpenseStatus,
  clearExpenseDuplicateFlag,
  markExpenseNotPosted,
  prepareExpenseAction,
  startNewExpenseImport,
  withdrawUnapprovedExpenseAction,
} from '#main/programs/expenses/index.ts';
import { cardAnswersSchema } from '#shared/rooms/index.ts';
import { serviceProcedure as procedure } from '../procedure.ts';
import { cardAsRead, onCard } from './cards.ts';

/** An expense's way into QuickBooks. */
export const expenseProcedures = {
  prepareExpenseAction: onCard(prepareExpenseAction),
  approveExpenseAction: onCard(approveExpenseAction),
  clearExpenseDuplicateFlag: onCard(clearExpenseDuplicateFlag),
  withdrawUnapprovedExpenseAction: onCard(withdrawUnapprovedExpenseAction),
  startNewExpenseImport: onCard(startNewExpenseImport),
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
