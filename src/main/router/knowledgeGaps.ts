/*
 * Passes the owner's answer to a knowledge gap, or its dismissal, on to the knowledge module; the
 * workspace goes along with the gap's id, and errors reach the caller.
 */
import { z } from 'zod';
import { answerGap, dismissGap } from '#main/knowledge/index.ts';
import { router, procedure } from './procedure.ts';

const ofGap = procedure.input(z.object({ workspaceId: z.string(), gapId: z.string() }));

/** The owner's replies to the questions that Tavrin puts on Home. */
export const knowledgeGapsRouter = router({
  answer: ofGap
    .input(z.object({ answer: z.string() }))
    .mutation(({ input }) => answerGap(input.workspaceId, input.gapId, input.answer)),
  dismiss: ofGap.mutation(({ input }) => {
    dismissGap(input.workspaceId, input.gapId);
    return { success: true };
  }),
});
