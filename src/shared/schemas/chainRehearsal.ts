import { z } from 'zod';

/** `stale`: the draft has changed since it was rehearsed. */
export const ChainRehearsalStatusSchema = z.enum(['not_run', 'running', 'passed', 'failed', 'stale']);
export type ChainRehearsalStatus = z.infer<typeof ChainRehearsalStatusSchema>;

/** A step whose tool the rehearsal answered itself instead of running it. */
export const RehearsalMockEntrySchema = z.object({
  stepId: z.string(),
  toolName: z.string(),
  reason: z.enum([
    'rehearsal_external_send',
    'rehearsal_external_write',
    'rehearsal_internal_write',
    'rehearsal_destructive',
    'rehearsal_financial',
  ]),
});
export type RehearsalMockEntry = z.infer<typeof RehearsalMockEntrySchema>;

export const ChainRehearsalSummarySchema = z.object({
  runId: z.string(),
  status: ChainRehearsalStatusSchema,
  /** The revision of the draft that was rehearsed. */
  revision: z.int().nonnegative(),
  stale: z.boolean(),
  completedAt: z.string().optional(),
  failureMessage: z.string().optional(),
  failureStepId: z.string().optional(),
  partialMocks: z.array(RehearsalMockEntrySchema).default([]),
});
export type ChainRehearsalSummary = z.infer<typeof ChainRehearsalSummarySchema>;
