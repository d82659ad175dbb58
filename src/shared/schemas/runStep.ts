import { z } from 'zod';

export const RUN_STEP_STATUSES = [
  'pending',
  'running',
  'completed',
  'failed',
  'awaiting_approval',
  'skipped',
  'repaired',
] as const;

export const RunStepSchema = z.object({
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
export type RunStep = z.infer<typeof RunStepSchema>;
