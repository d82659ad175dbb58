import { z } from 'zod';
import { dismissAdvice, getAdviceLine, recordImpression } from '#main/home/index.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });
const ofLine = inWorkspace.extend({ id: z.string() });

/** One line of advice at a time. */
export const adviceRouter = router({
  list: procedure
    .input(inWorkspace.extend({ kind: z.enum(['blocker', 'education']).optional() }))
    .query(({ input }) => getAdviceLine(input.workspaceId, new Date(), { kind: input.kind })),
  dismiss: procedure.input(ofLine).mutation(({ input }) => {
    dismissAdvice(input.workspaceId, input.id);
    return { success: true };
  }),
  recordImpression: procedure.input(ofLine).mutation(({ input }) => {
    recordImpression(input.workspaceId, input.id);
    return { success: true };
  }),
});
