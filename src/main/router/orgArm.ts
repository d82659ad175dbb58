/*
 * Passes requests about reporting to an organization on to the reporter that `armReporter()`
 * returns, fetched anew in each call and not held here. The general enrollment and the coding part
 * have their own status and their own way to be turned on and off. Enabling coding also takes an
 * organization and a list of allowed owners.
 */
import { z } from 'zod';
import { armReporter } from '#main/models/index.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });

/** What workspaces report to the owner's organization, with the owner's consent. */
export const orgArmRouter = router({
  availability: procedure.query(() => armReporter().availability()),
  status: procedure.input(inWorkspace).query(({ input }) => armReporter().localStatus(input.workspaceId)),
  enroll: procedure
    .input(
      inWorkspace.extend({ replaceSourceId: z.string().optional(), expectedOrgId: z.string().optional() }),
    )
    .mutation(({ input }) =>
      armReporter().enroll(input.workspaceId, input.replaceSourceId, input.expectedOrgId),
    ),
  disconnect: procedure.input(inWorkspace).mutation(async ({ input }) => {
    // Awaited so that a failed disconnect rejects the mutation; without it the answer would report
    // success before the outcome is known.
    await armReporter().disconnect(input.workspaceId);
    return { success: true };
  }),

  codingStatus: procedure
    .input(inWorkspace)
    .query(({ input }) => armReporter().codingStatus(input.workspaceId)),
  codingPreview: procedure.query(() => armReporter().codingPreview()),
  codingEnable: procedure
    .input(inWorkspace.extend({ orgId: z.string(), allowedOwners: z.array(z.string()) }))
    .mutation(({ input }) => armReporter().codingEnable(input.workspaceId, input.orgId, input.allowedOwners)),
  codingDisable: procedure
    .input(inWorkspace)
    .mutation(({ input }) => armReporter().codingDisable(input.workspaceId)),
});
