import { z } from 'zod';
import { computeJobs } from '#main/home/index.ts';
import { procedure, router } from './procedure.ts';

/** The recurring work of a workspace, with how it has gone. */
export const jobsRouter = router({
  list: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => computeJobs(input.workspaceId)),
});
