import { z } from 'zod';
import { PhysicalStepSchema } from './physicalStep.ts';
import { PlanArchetypeSchema, WesVersionSchema } from './planVocabulary.ts';
import { RiskLevelSchema } from './toolContract.ts';

const StepIdsSchema = z.array(z.string());

/** A compiled plan: the steps in the order in which they run, and the limits under which they do. */
export const PhysicalPlanSchema = z.object({
  wesVersion: WesVersionSchema,
  id: z.string(),
  /** A fingerprint of what was compiled. */
  compiledFromHash: z.string(),
  archetype: PlanArchetypeSchema.optional(),
  steps: z.array(PhysicalStepSchema),
  /** Names of tools, or side effects, that a run of the plan is refused. */
  forbiddenActions: z.array(z.string()).default([]),
  riskSummary: z.object({ overall: RiskLevelSchema, highRiskSteps: StepIdsSchema }),
  estimatedDurationSeconds: z.number().nonnegative(),
  estimatedCostUsd: z.number().nullable(),
  version: z.int(),
  executionPolicy: z
    .object({
      maxRetries: z.int().nonnegative(),
      allowPartialRerun: z.boolean(),
      executor: z.enum(['serial', 'briefing']).optional(),
    })
    .optional(),
  /** The steps that must show a result for a run to pass. */
  outcomeEvidence: z
    .object({
      requiredRetrievalStepIds: StepIdsSchema.optional(),
      requiredOutputStepIds: StepIdsSchema.optional(),
      requiredDeliveryStepIds: StepIdsSchema.optional(),
    })
    .optional(),
  approvedAt: z.string().optional(),
  approvedBy: z.string().optional(),
  /** The playbook has changed since. */
  outdated: z.boolean().optional(),
});
export type PhysicalPlan = z.infer<typeof PhysicalPlanSchema>;
