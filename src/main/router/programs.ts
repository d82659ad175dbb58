import { z } from 'zod';
import { crewDirectory } from '#main/contracts/crewDirectory.ts';
import { procedure, router } from './procedure.ts';

/** The rooms and who works in them. */
export const programsRouter = router({
  crewDirectory: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => crewDirectory.listCrewDirectory(input.workspaceId)),
});
