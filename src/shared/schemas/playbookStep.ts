import { z } from 'zod';
import { WesActionTypeSchema } from './planVocabulary.ts';

/** Where a step must take its outside data from. */
export const StepDataSourceSchema = z.object({
  type: z.string(),
  label: z.string().optional(),
  connectionId: z.string().optional(),
  url: z.string().optional(),
});
export type StepDataSource = z.infer<typeof StepDataSourceSchema>;

export const PlaybookStepSchema = z.object({
  id: z.string(),
  type: z.enum(['action', 'decision', 'approval', 'parallel']),
  name: z.string(),
  description: z.string().optional(),
  instructions: z.string().default(''),
  tool: z.string().nullable().optional(),
  nextSteps: z.array(z.string()).optional(),
  /** The older flag; `approvalMode` wins where it is present. */
  autoApprove: z.boolean().default(false),
  approvalMode: z.enum(['auto', 'before', 'after']).default('auto'),
  allowedTools: z.array(z.string()).default([]),
  agentId: z.string().nullable().optional(),
  dataSources: z.array(StepDataSourceSchema).default([]),
  outputFormat: z.enum(['prose', 'table', 'bullets', 'json', 'custom']).default('prose'),
  deliveryDestination: z.enum(['workspace', 'slack', 'email', 'next_step']).default('next_step'),
  /** What must be true when the step ends; without it the instructions say so. */
  goal: z.string().optional(),
  acceptanceCriteria: z.array(z.string()).default([]),
  actionType: WesActionTypeSchema.optional(),
  dependsOn: z.array(z.string()).optional(),
  onError: z.enum(['abort', 'retry', 'skip', 'escalate']).optional(),
});
export type PlaybookStep = z.infer<typeof PlaybookStepSchema>;

/** A step as it was read out of a description. */
export const ParsedStepSchema = PlaybookStepSchema.extend({
  inferredTools: z.array(z.string()).default([]),
  isConditional: z.boolean().default(false),
});
export type ParsedStep = z.infer<typeof ParsedStepSchema>;
