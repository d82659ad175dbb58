import { z } from 'zod';
import { crewDirectory } from '#main/contracts/crewDirectory.ts';
import { getDirectAgentSession } from '#main/runtime/index.ts';
import { emailIntakeProcedures } from './emailIntake.ts';
import { procedure, router } from './procedure.ts';

/** The rooms and who works in them. */
export const programsRouter = router({
  ...emailIntakeProcedures,
  getDirectAgentSession: procedure
    .input(z.object({ workspaceId: z.string(), agentId: z.string() }))
    .mutation(({ input }) => getDirectAgentSession(input.workspaceId, input.agentId)),
  crewDirectory: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => crewDirectory.listCrewDirectory(input.workspaceId)),
});
