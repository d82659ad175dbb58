import { z } from 'zod';
import { application } from '#main/contracts/application.ts';
import { procedure, router } from './procedure.ts';

export const applicationRouter = router({
  quit: procedure
    .input(z.object({ confirmed: z.boolean() }))
    .mutation(({ input }) => application.quit(input)),
});
