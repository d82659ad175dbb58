import { z } from 'zod';

/** The outline that the owner reads before any step exists. */
export const DraftPlanSchema = z.object({
  narrative: z.string(),
  steps: z.array(
    z.object({
      ordinal: z.int().nonnegative(),
      goal: z.string(),
      how: z.string(),
      integrationLabel: z.string().optional(),
      /** The step built from this line, once there is one. */
      materializedStepId: z.string().optional(),
    }),
  ),
});
export type DraftPlan = z.infer<typeof DraftPlanSchema>;
