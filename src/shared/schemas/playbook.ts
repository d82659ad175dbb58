import { z } from 'zod';
import { ApprovalPolicySchema } from './approvalPolicy.ts';
import { PlaybookFinalOutputSchema, PlaybookOutputDefSchema } from './playbookOutput.ts';
import { PlaybookParamSchema } from './playbookParam.ts';
import { PlaybookStepSchema } from './playbookStep.ts';
import { OutputDestinationSchema } from './sessionRequirements.ts';
import { SuccessCriterionSchema } from './successCriterion.ts';
import { TaskConfigSchema } from './taskConfig.ts';
import { TriggerConfigSchema } from './triggerConfig.ts';

const texts = z.array(z.string());
/** A stored plan record passes whole: whoever compiles or runs it checks it against the schema of its day. */
const planRecord = z.record(z.string(), z.unknown());

/**
 * A stored playbook. No field has a default here: an update parses with the same fields, and a default
 * would overwrite whatever the update left out.
 */
export const PlaybookSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  description: z.string().nullish(),
  category: z.string().nullish(),
  status: z.string().optional(),
  /** Shown in the playbook lists; guided tasks and the rooms' own playbooks are not. */
  listed: z.boolean().optional(),
  version: z.int().nullish(),
  instructions: z.string().nullish(),
  steps: z.array(PlaybookStepSchema).nullish(),
  inputs: z.array(PlaybookParamSchema).nullish(),
  requiredTools: texts.nullish(),
  requiredCredentials: z
    .array(z.object({ name: z.string().optional(), field: z.string().optional() }))
    .nullish(),
  outputs: texts.nullish(),
  outputSchema: z.array(PlaybookOutputDefSchema).nullish(),
  finalOutput: PlaybookFinalOutputSchema.nullish(),
  sampleOutput: z.string().nullish(),
  approvalRequired: z.boolean().optional(),
  /** Action types that wait for an approval. */
  requireApprovals: texts.nullish(),
  forbiddenTools: texts.nullish(),
  defaultAgentId: z.string().nullish(),
  collaboratorAgentIds: texts.nullish(),
  trigger: TriggerConfigSchema.nullish(),
  guardrails: texts.nullish(),
  successCriteria: z.array(SuccessCriterionSchema).nullish(),
  /** The compiled plan. */
  planData: planRecord.nullish(),
  semanticPlanSnapshotJson: planRecord.nullish(),
  requirementsSnapshotJson: planRecord.nullish(),
  sourceAuthoringSessionId: z.string().nullish(),
  approvalPolicy: ApprovalPolicySchema.nullish(),
  outputDestination: OutputDestinationSchema.nullish(),
  taskConfig: TaskConfigSchema.nullish(),
  programId: z.string().nullish(),
  consecutiveFailures: z.int().nullish(),
  recurrencePausedAt: z.string().nullish(),
  usageCount: z.int().optional(),
  createdAt: z.string(),
  lastModified: z.string(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
});
export type Playbook = z.infer<typeof PlaybookSchema>;

/** Without what the store sets itself. */
export const PlaybookCreateSchema = PlaybookSchema.omit({
  id: true,
  createdAt: true,
  lastModified: true,
  usageCount: true,
  createdByRunId: true,
});
export type PlaybookCreate = z.infer<typeof PlaybookCreateSchema>;

export const PlaybookUpdateSchema = PlaybookSchema.partial().required({ id: true });
export type PlaybookUpdate = z.infer<typeof PlaybookUpdateSchema>;
