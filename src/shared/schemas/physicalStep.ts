import { z } from 'zod';
import { OnEmptyBehaviorSchema, OutputContractSchema, WesActionTypeSchema } from './planVocabulary.ts';
import { SuccessCriterionSchema } from './successCriterion.ts';
import { RiskLevelSchema } from './toolContract.ts';

/** A wire: one field of an earlier step's output becomes an input of this step. */
export const StepInputSourceSchema = z.object({
  fromStepId: z.string(),
  fromField: z.string(),
  toField: z.string(),
});
export type StepInputSource = z.infer<typeof StepInputSourceSchema>;

/** One executable step of a compiled plan. */
export const PhysicalStepSchema = z.object({
  id: z.string(),
  title: z.string().optional(),
  name: z.string().optional(),
  goal: z.string(),
  description: z.string().optional(),
  instructions: z.string().optional(),
  rationale: z.string().optional(),
  stepType: z.enum(['tool_call', 'judgment']),
  actionType: WesActionTypeSchema,
  toolName: z.string().optional(),
  toolTier: z.string().optional(),
  connectionId: z.string().optional(),
  allowedTools: z.array(z.string()).optional(),
  riskLevel: RiskLevelSchema,
  approvalRequired: z.boolean(),
  /** A person decides before this step acts. */
  humanApproval: z
    .object({ operationId: z.string(), title: z.string(), instructions: z.string().optional() })
    .optional(),
  optional: z.boolean().optional(),
  /** Texts may hold templates in double braces, filled when the step runs. */
  staticInputs: z.record(z.string(), z.unknown()).optional(),
  inputSources: z.array(StepInputSourceSchema).optional(),
  dependsOn: z.array(z.string()).optional(),
  outputKey: z.string().optional(),
  outputKeyRequired: z.boolean().optional(),
  outputContract: OutputContractSchema.optional(),
  outputFields: z.array(z.object({ name: z.string(), type: z.string(), required: z.boolean() })).optional(),
  outputFieldsSource: z.enum(['tool_schema', 'entity_shape']).optional(),
  successCriteria: z.array(SuccessCriterionSchema).default([]),
  completionGuidance: z.array(z.string()).optional(),
  /** What the agent works from in a judgment step. */
  judgmentScope: z.string().optional(),
  onEmpty: OnEmptyBehaviorSchema.optional(),
  /** The contract that the step was compiled against; another hash means that the tool has changed since. */
  definitionRef: z
    .object({ definitionId: z.string(), version: z.string(), contractHash: z.string() })
    .optional(),
});
export type PhysicalStep = z.infer<typeof PhysicalStepSchema>;
