import { z } from 'zod';
import { WesActionTypeSchema, WesVersionSchema } from './planVocabulary.ts';

/** What the steps of a plan are for and which waits for which, without inputs and wires. */
export const LogicalPlanSchema = z.object({
  wesVersion: WesVersionSchema,
  id: z.string(),
  compiledAt: z.string(),
  steps: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      goal: z.string(),
      instructions: z.string().optional(),
      suggestedToolName: z.string().optional(),
      actionType: WesActionTypeSchema,
      dependsOn: z.array(z.string()).optional(),
      optional: z.boolean().optional(),
    }),
  ),
});
export type LogicalPlan = z.infer<typeof LogicalPlanSchema>;
