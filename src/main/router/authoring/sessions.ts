/*
 * Procedures for the life of an authoring session: start, read, list, abandon and follow. Input is
 * checked here against the schemas, and the work is left to the session service. Reading one
 * session also adds the flags that apply in its workspace. The event subscription takes an
 * optional workspace, so it does its own membership check in place of the shared session guard.
 */
import { z } from 'zod';
import { authoringSessionService, followAuthoringEvents } from '#main/authoring/index.ts';
import { getAuthoringFlag, scheduleFault } from '#main/lib/index.ts';
import { ApprovalPolicySchema } from '#shared/schemas/approvalPolicy.ts';
import { AuthoringStateSchema } from '#shared/schemas/authoringState.ts';
import { inWorkspace, procedure } from '../procedure.ts';
import { ofSession } from './guards.ts';

/**
 * A trigger is refused as a whole when its schedule has a fault or its destination holds anything
 * but word characters and hyphens. The destination may be empty and has at most 40 characters,
 * which leaves no room for spaces, quotes or brackets.
 */
const StartSchema = z.object({
  createdBy: z.string(),
  goal: z.string(),
  playbookDisplayTitle: z.string().optional(),
  constraints: z.array(z.string()).optional(),
  examples: z.array(z.string()).optional(),
  intendedApprovalPolicy: ApprovalPolicySchema.optional(),
  prefillTrigger: z
    .object({
      // The planner reads them as settings, and they come from an address.
      cron: z.string().refine((cron) => !scheduleFault({ cron }), 'This schedule cannot be read.'),
      destination: z.string().regex(/^[\w-]{0,40}$/),
      approvalPolicy: ApprovalPolicySchema,
    })
    .optional(),
  paced: z.boolean().optional(),
});

/**
 * In the answer of `get` the flags are spread after the session, so they win over a session field
 * of the same name.
 */
export const sessionProcedures = {
  start: inWorkspace
    .input(StartSchema)
    .mutation(({ input }) => authoringSessionService.startWithPlannerChat(input)),

  get: ofSession.query(({ input }) => ({
    ...authoringSessionService.getById(input.authoringSessionId),
    compileAgentV1Enabled: true,
    singleBusEnabled: getAuthoringFlag(input.workspaceId, 'authoring.single_bus'),
    groundedCompileEnabled: getAuthoringFlag(input.workspaceId, 'authoring.grounded_compile'),
  })),

  list: inWorkspace
    .input(
      z.object({
        state: AuthoringStateSchema.optional(),
        states: z.array(AuthoringStateSchema).optional(),
        limit: z.int().positive().optional(),
      }),
    )
    .query(({ input }) => authoringSessionService.list(input)),

  abandon: ofSession
    .input(z.object({ reason: z.string().optional() }))
    .mutation(({ input }) => authoringSessionService.abandon(input.authoringSessionId, input.reason)),

  onUpdate: procedure
    .input(
      z.object({
        authoringSessionId: z.string(),
        workspaceId: z.string().optional(),
        sinceSequence: z.int().min(-1).optional(),
      }),
    )
    .subscription(({ input: { authoringSessionId, workspaceId, sinceSequence }, signal }) => {
      // This throws before any event is followed, so a mismatch rejects the subscription itself.
      if (workspaceId !== undefined)
        authoringSessionService.assertInWorkspace(authoringSessionId, workspaceId);
      // The signal goes along so that following can end when the subscriber leaves.
      return followAuthoringEvents(authoringSessionId, sinceSequence, signal);
    }),
};
