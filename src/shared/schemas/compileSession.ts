import { z } from 'zod';
import { CompileStepReviewDecisionSchema } from './compileEvents.ts';

export const LIVE_COMPILE_STATES = [
  'running',
  'awaiting_review',
  'awaiting_planner',
  'awaiting_user_decision',
] as const;

export const CompileSessionStateSchema = z.enum([
  ...LIVE_COMPILE_STATES,
  'completed',
  'timed_out',
  'cancelled',
  'failed',
  'interrupted',
]);
export type CompileSessionState = z.infer<typeof CompileSessionStateSchema>;

export const isTerminalState = (state: CompileSessionState): boolean =>
  !LIVE_COMPILE_STATES.some((live) => live === state);

/** A build: one run of the compile agent over the steps of an authoring session. */
export const CompileSessionSchema = z.object({
  id: z.string(),
  authoringSessionId: z.string(),
  workspaceId: z.string(),
  state: CompileSessionStateSchema,
  currentStepId: z.string().nullable(),
  budgetMaxUsd: z.number().nonnegative(),
  budgetSpentUsd: z.number().nonnegative(),
  wallClockStartedAt: z.string(),
  /** Set while the build waits for somebody; that time does not count. */
  wallClockPausedAt: z.string().nullable(),
  wallClockElapsedMs: z.int().nonnegative(),
  wallClockMaxMs: z.int().nonnegative(),
  globalJudgeVerdict: z.unknown().default(null),
  createdAt: z.string(),
  endedAt: z.string().nullable(),
  cancelReason: z.string().nullable(),
});
export type CompileSession = z.infer<typeof CompileSessionSchema>;

/** One test that the compile agent ran of a step. */
export const CompileStepAttemptSchema = z.object({
  id: z.string(),
  compileSessionId: z.string(),
  stepId: z.string(),
  attemptNumber: z.int().positive(),
  workflowRunId: z.string().nullable(),
  /** Only the output of a `succeeded` one feeds later steps. */
  status: z.string(),
  repairEventId: z.string().nullable(),
  outputHash: z.string().nullable(),
  costUsd: z.number().nonnegative(),
  reviewDecision: z.looseObject({ decision: CompileStepReviewDecisionSchema }).nullable(),
  startedAt: z.string(),
  endedAt: z.string().nullable(),
});
export type CompileStepAttempt = z.infer<typeof CompileStepAttemptSchema>;
