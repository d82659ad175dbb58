import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { OnEmptyBehaviorSchema } from '#shared/schemas/planVocabulary.ts';
import { SuccessCriterionSchema } from '#shared/schemas/successCriterion.ts';

const orAbsent = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

const ObservedStepSchema = z.object({
  id: z.string(),
  title: orAbsent(z.string()),
  goal: orAbsent(z.string()),
  actionType: orAbsent(z.string()),
  toolName: orAbsent(z.string()),
  allowedTools: orAbsent(z.array(z.string())),
  staticInputs: orAbsent(z.record(z.string(), z.unknown())),
  onEmpty: orAbsent(OnEmptyBehaviorSchema),
  outputKey: orAbsent(z.string()),
  optional: orAbsent(z.boolean()),
  riskLevel: orAbsent(z.string()),
  approvalRequired: orAbsent(z.boolean()),
  successCriteria: orAbsent(z.array(orAbsent(SuccessCriterionSchema))),
  definitionRef: PhysicalStepSchema.shape.definitionRef.catch(undefined),
});
export type ObservedStep = z.infer<typeof ObservedStepSchema>;

/** What is read of a compiled plan here. Stored plans come from many versions: a field that can't be read is absent. */
const ObservedPlanSchema = z.object({
  id: orAbsent(z.string()),
  version: orAbsent(z.int()),
  archetype: orAbsent(z.string()),
  steps: z.array(ObservedStepSchema).catch([]),
  // A contract that can't be read must not count as none: an empty one is never met.
  outcomeEvidence: PhysicalPlanSchema.shape.outcomeEvidence.nullable().catch({}),
});
export type ObservedPlan = z.infer<typeof ObservedPlanSchema>;

/** A run, with the plan that it executes. */
export interface PlannedRun {
  workspaceId: string;
  runId: string;
  plan: ObservedPlan;
}

/** From the `planData` of a run's playbook. Without one, a plan of no steps. */
export const readObservedPlan = (planData: unknown): ObservedPlan =>
  ObservedPlanSchema.parse(isRecord(planData) ? planData : {});
