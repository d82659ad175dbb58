import { z } from 'zod';
import { AuthoringStepStateSchema } from './authoringState.ts';

/** What the owner can decide about a step that the compile agent has built. */
export const CompileStepReviewDecisionSchema = z.enum([
  'accept',
  'edit',
  'try_alternative',
  'skip',
  'reject',
  'rethink',
]);
export type CompileStepReviewDecision = z.infer<typeof CompileStepReviewDecisionSchema>;

// A value that is left out of stored JSON must not make the event unreadable later, so it becomes null.
const anyJson = z.unknown().default(null);

const ReactTurnSchema = z.object({
  reasoning: z.string().optional(),
  toolCalls: z.array(z.object({ name: z.string(), args: anyJson, result: z.string() })),
  finalText: z.string().optional(),
});

export const CompileStepAwaitingReviewPayloadSchema = z.object({
  compileSessionId: z.string(),
  stepId: z.string(),
  attemptNumber: z.int().positive(),
  workflowRunId: z.string().nullable(),
  outputHash: z.string().nullable(),
  recommendedAction: z.enum(['accept', 'edit', 'try_alternative', 'rethink']).optional(),
  judgeVerdict: z.unknown().optional(),
  summary: z.string().optional(),
  latencyMs: z.int().nonnegative().optional(),
  outputPreview: z.unknown().optional(),
  /** Of a failed candidate that was let through to the owner. */
  failureDiagnostic: z.unknown().optional(),
  /** Rejects in a row; one more may hand the step back to the planner. */
  consecutiveRejects: z.int().nonnegative().optional(),
  reactTurns: z.array(ReactTurnSchema).optional(),
});
export type CompileStepAwaitingReviewPayload = z.infer<typeof CompileStepAwaitingReviewPayloadSchema>;

export const CompileStepResolvedPayloadSchema = z.object({
  compileSessionId: z.string(),
  stepId: z.string(),
  decision: CompileStepReviewDecisionSchema,
  newStepState: AuthoringStepStateSchema.optional(),
});
export type CompileStepResolvedPayload = z.infer<typeof CompileStepResolvedPayloadSchema>;

export const CompileSessionCompletedPayloadSchema = z.object({
  compileSessionId: z.string(),
  authoringSessionId: z.string(),
  globalJudgeVerdict: anyJson,
  costUsd: z.number().nonnegative(),
});
export type CompileSessionCompletedPayload = z.infer<typeof CompileSessionCompletedPayloadSchema>;

export const CompileSessionCancelledPayloadSchema = z.object({
  compileSessionId: z.string(),
  reason: z.string(),
});
export type CompileSessionCancelledPayload = z.infer<typeof CompileSessionCancelledPayloadSchema>;

export const CompileSessionTimedOutPayloadSchema = z.object({
  compileSessionId: z.string(),
  /** The agent's working time; the owner's thinking time doesn't count. */
  elapsedMs: z.int().nonnegative(),
});
export type CompileSessionTimedOutPayload = z.infer<typeof CompileSessionTimedOutPayloadSchema>;

export const CompileBlockedPayloadSchema = z.object({
  phase: z.literal('auto_repair'),
  reason: z.string(),
  /** The owner can try again without redoing the draft. */
  recoverable: z.boolean(),
});
export type CompileBlockedPayload = z.infer<typeof CompileBlockedPayloadSchema>;

export const CompileConvergenceExceededPayloadSchema = z.object({
  compileSessionId: z.string(),
  stepId: z.string(),
  reason: z.enum(['max_escalations', 'max_cost', 'repeated_failure_class']),
  escalationCount: z.int().nonnegative(),
  costUsd: z.number().nonnegative(),
  /** The newest comes first. */
  recentFailureClasses: z.array(z.string().nullable()).optional(),
});
export type CompileConvergenceExceededPayload = z.infer<typeof CompileConvergenceExceededPayloadSchema>;

export const PhaseAcknowledgedPayloadSchema = z.object({
  /** Only `semantic` is still written; older sessions hold the others. */
  phase: z.enum(['drafting', 'semantic', 'compiling', 'testing', 'ready']),
  revision: z.int().nonnegative(),
  /** -1 stands before the first event. */
  acknowledgedAtSequence: z.int().min(-1),
  acknowledgedAt: z.string(),
});
export type PhaseAcknowledgedPayload = z.infer<typeof PhaseAcknowledgedPayloadSchema>;
