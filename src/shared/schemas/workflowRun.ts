import { z } from 'zod';
import { normalizeOutputItems } from '../sourceLinks.ts';
import { RunCompileOverrideSchema } from './compilationError.ts';
import { PendingInputSchema } from './pendingInput.ts';
import { RUN_STATUSES } from './runStatus.ts';

export const RunStatusSchema = z.enum(RUN_STATUSES);

const RUN_STEP_STATUSES = [
  'pending',
  'running',
  'completed',
  'failed',
  'awaiting_approval',
  'skipped',
  'repaired',
] as const;

/** What started a run. */
export const RUN_TRIGGER_KINDS = [
  'manual',
  'room_message',
  'rehearsal',
  'schedule',
  'room_background',
  'event',
  'email',
  'webhook',
  'chat_handoff',
  'system',
] as const;
export const RunTriggerKindSchema = z.enum(RUN_TRIGGER_KINDS);
export type RunTriggerKind = z.infer<typeof RunTriggerKindSchema>;

const limit = z.number().int().min(0).optional();

export const RunConfigSchema = z.object({
  /** How often an answer that fails its checks may send the agent back; 2 unless it is set. */
  maxRetriesPerStep: limit,
  advisorBudget: limit,
  maxTotalRevisits: limit,
  enableSpecDrivenLoop: z.boolean().optional(),
  enableFailureAdvisor: z.boolean().optional(),
});
export type RunConfig = z.infer<typeof RunConfigSchema>;

const RunStepSchema = z.object({
  id: z.string(),
  runId: z.string(),
  name: z.string(),
  type: z.enum(['action', 'decision', 'approval', 'parallel']),
  /** `repaired`: completed after at least one repair. */
  status: z.enum(RUN_STEP_STATUSES).default('pending'),
  autoApprove: z.boolean().default(false),
  /** Answers to an approval hold for the retry in which they were given. */
  retryCount: z.number().int().default(0),
  startTime: z.string().nullish(),
  endTime: z.string().nullish(),
  output: z.unknown().optional(),
  eventLog: z.array(z.unknown()).nullish(),
  attemptCount: z.number().int().default(1),
  planStepId: z.string().nullish(),
});

/** A run as the procedures pass it on. */
export const WorkflowRunSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  /** Empty for an ad-hoc task. */
  playbookId: z.string(),
  playbookName: z.string(),
  playbookVersion: z.number().nullish(),
  agentId: z.string(),
  agentName: z.string(),
  agentVersion: z.number().nullish(),
  status: RunStatusSchema,
  stepCursor: z.number().default(0),
  pendingInput: PendingInputSchema.nullish(),
  steps: z.array(RunStepSchema).default([]),
  /** Stored as a list, and with a quality score as a record that holds the list. */
  outputs: z.unknown().transform(normalizeOutputItems),
  /** In US dollars. */
  cost: z.number().default(0),
  startTime: z.string(),
  endTime: z.string().nullish(),
  error: z.string().nullish(),
  /** The hook that started the run. */
  triggeredBy: z.string().nullish(),
  lastHeartbeat: z.string().nullish(),
  autoApproveAll: z.boolean().nullish(),
  autoApproveTools: z.boolean().nullish(),
  stepMode: z.boolean().default(false),
  briefingText: z.string().nullish(),
  verifierVerdict: z.unknown().optional(),
  runConfig: RunConfigSchema.nullish(),
  compileOverrides: z.array(RunCompileOverrideSchema).nullish(),
});
export type WorkflowRun = z.infer<typeof WorkflowRunSchema>;
