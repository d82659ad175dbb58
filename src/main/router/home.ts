import { z } from 'zod';
import { markSetupStep, setAppSetting } from '#main/db/index.ts';
import { decisionStack, recordDecision } from '#main/home/index.ts';
import { pageTourSettingKey } from '#shared/pageTours.ts';
import { router } from './procedure.ts';
import { serviceProcedure } from './serviceProcedure.ts';

const inWorkspace = serviceProcedure.input(z.object({ workspaceId: z.string() }));

/** What waits for the owner. */
export const homeRouter = router({
  decisionStack: inWorkspace
    .input(
      z.object({
        surface: z.enum(['home', 'program']).default('home'),
        cap: z.int().min(1).max(200).default(50),
      }),
    )
    .query(({ input }) => decisionStack(input.workspaceId, input.cap, input.surface)),
  recordDecision: inWorkspace
    .input(
      z.object({
        cardId: z.string().min(1),
        cardKind: z.string().min(1),
        actionId: z.string().min(1),
        origin: z.string().min(1),
        ageAtDecisionMs: z.int().min(0).optional(),
        recommendedActionId: z.string().optional(),
      }),
    )
    .mutation(({ input }) => recordDecision(input)),
  answerSetupCard: inWorkspace
    .input(
      z.object({
        step: z.string().min(1).max(40),
        outcome: z.enum(['answered', 'skipped']),
        route: z.enum(['rfp', 'inbox', 'stocks']).nullish(),
      }),
    )
    .mutation(({ input }) => {
      // That card goes by the tour's own mark.
      if (input.step === 'tour') setAppSetting(pageTourSettingKey('home'), 'true');
      return markSetupStep(input.workspaceId, input.step, input.outcome, input.route);
    }),
});
