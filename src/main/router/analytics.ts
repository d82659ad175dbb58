import { z } from 'zod';
import {
  CONSENTS,
  getAnalyticsConsent,
  getLastSync,
  setAnalyticsConsent,
  track,
  trackError,
} from '#main/analytics/index.ts';
import { procedure, router } from './procedure.ts';

const OnboardingEventSchema = z.enum([
  'auth.signup_completed',
  'auth.login_succeeded',
  'onboarding.step_entered',
  'onboarding.step_completed',
  'onboarding.skipped',
  'setup_card.shown',
  'setup_card.answered',
  'setup_card.skipped',
  'activation.first_message_sent',
  'activation.first_run_completed',
]);

/** What the window may record, and whether any of it leaves this computer. */
export const analyticsRouter = router({
  getConsent: procedure.query(() => ({ consent: getAnalyticsConsent() })),
  setConsent: procedure.input(z.object({ consent: z.enum(CONSENTS) })).mutation(({ input: { consent } }) => {
    setAnalyticsConsent(consent);
    return { consent };
  }),
  getSyncStatus: procedure.query(() => ({ lastSync: getLastSync() })),

  trackNavigation: procedure
    .input(z.object({ view: z.string() }))
    .mutation(({ input }) => track('navigation', 'view.open', input)),
  trackError: procedure
    .input(z.object({ message: z.string(), stack: z.string().optional() }))
    .mutation(({ input }) => trackError(input)),
  trackOnboarding: procedure
    .input(
      z.object({
        event: OnboardingEventSchema,
        arm: z.enum(['wizard', 'fast']).optional(),
        properties: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])).optional(),
      }),
    )
    .mutation(({ input: { event, arm, properties } }) =>
      track('onboarding', event, { ...properties, ...(arm && { arm }) }),
    ),
});
