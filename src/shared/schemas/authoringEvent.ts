/*
 * Ties each event type to the shape of its payload and puts the same envelope around them all. A
 * parse looks at `type` first and then applies that one member's schema, so a payload is judged
 * only against its own type. Some payloads are written out here and others are imported from the
 * schemas of states, requirements, plans and compile events; a stricter rule in one of those can
 * make entries that are already stored unreadable. The types at the end derive from the union, so
 * a new event takes one new entry in it.
 */
import { z } from 'zod';
import { AuthoringStateSchema, AuthoringStepStateSchema } from './authoringState.ts';
import { CompilationErrorSchema } from './compilationError.ts';
import { AdvisorySchema } from './compileDiagnostics.ts';
import {
  CompileBlockedPayloadSchema,
  CompileConvergenceExceededPayloadSchema,
  CompileSessionCancelledPayloadSchema,
  CompileSessionCompletedPayloadSchema,
  CompileSessionTimedOutPayloadSchema,
  CompileStepAwaitingReviewPayloadSchema,
  CompileStepResolvedPayloadSchema,
  PhaseAcknowledgedPayloadSchema,
} from './compileEvents.ts';
import { DraftPlanSchema } from './draftPlan.ts';
import { SessionRequirementsSchema } from './sessionRequirements.ts';

/**
 * Any string passes, the empty one included; `ts` and `createdAt` use it too, so their format is
 * not checked.
 */
const text = z.string();
const texts = z.array(text);
/**
 * Zero passes, so a sequence may begin there; -1 and 1.5 are refused. The `progress` of
 * `compile_progress` is a plain number instead and may be a fraction.
 */
const count = z.int().nonnegative();

/**
 * `Type` is inferred as the literal passed in, such as 'promoted', and not as plain string. The
 * union needs that to tell its members apart, and the types below need it to find the payload that
 * goes with a type.
 */
function event<Type extends string, Payload extends z.ZodType>(type: Type, payload: Payload) {
  // Keys that are not listed are dropped from the parsed event without an error, so a new envelope
  // field has to be added here or it is lost on reading. One event is parsed at a time: the order
  // of `sequence` can't be checked here and is up to whoever numbers the events.
  return z.object({
    type: z.literal(type),
    sessionId: text,
    eventId: text,
    /** Strictly increasing in a session. */
    sequence: count,
    ts: text,
    payload,
  });
}

/** One entry of an authoring session's durable log, as it is stored, read back and sent to the window. */
export const AuthoringEventSchema = z.discriminatedUnion('type', [
  // The session
  event(
    'session_state_changed',
    z.object({ prevState: AuthoringStateSchema, nextState: AuthoringStateSchema, reason: text }),
  ),
  event('state_milestone_reached', z.object({ milestone: AuthoringStateSchema })),
  event('requirements_changed', z.object({ requirements: SessionRequirementsSchema })),
  event('draft_plan_changed', z.object({ draftPlan: DraftPlanSchema })),
  event('semantic_plan_changed', z.record(text, z.unknown())),
  event('stage_gate_changed', z.object({ gate: z.enum(['draft', 'compiled']).nullable() })),
  event('phase_acknowledged', PhaseAcknowledgedPayloadSchema),
  event(
    'authoring_drafting_failed',
    z.object({
      attemptCount: count,
      diagnosis: text,
      escapeHatch: z.enum(['retry', 'manual_step_entry']),
      proposedStepCount: count,
      runId: text.optional(),
    }),
  ),
  event('promoted', z.record(text, z.unknown())),

  // Compiling the plan
  event(
    'compile_complete',
    z.object({
      ok: z.boolean(),
      errors: z.array(CompilationErrorSchema),
      advisories: z.array(AdvisorySchema),
      outdated: z.boolean(),
    }),
  ),
  event('compile_question_raised', z.object({ questionCount: count })),
  event('compile_progress', z.object({ phase: text, affectedStepIds: texts, progress: z.number() })),
  event('compile_blocked', CompileBlockedPayloadSchema),
  event('auto_repair_applied', z.object({ summary: text })),
  event(
    'compile_repair_requested',
    z.object({
      attempt: z.object({
        attemptId: text,
        scope: text,
        targetErrorIds: texts,
        targetStepIds: texts,
        createdAt: text,
        status: z.literal('requested'),
      }),
    }),
  ),
  event(
    'compile_repair_resolved',
    z.object({
      attemptId: text,
      status: z.enum(['fixed', 'still_failing', 'needs_input', 'failed_to_start']),
      remainingErrorIds: texts,
      failureReason: text.optional(),
    }),
  ),

  // Building the steps with the compile agent
  event('compile_start_suggested', z.object({ authoringSessionId: text, summary: text, stepCount: count })),
  event(
    'compile_session_started',
    z.object({
      compileSessionId: text,
      authoringSessionId: text,
      budgetMaxUsd: z.number(),
      wallClockMaxMs: z.number(),
      stepIds: texts,
    }),
  ),
  event('compile_session_completed', CompileSessionCompletedPayloadSchema),
  event('compile_session_cancelled', CompileSessionCancelledPayloadSchema),
  event('compile_session_timed_out', CompileSessionTimedOutPayloadSchema),
  event('compile_step_awaiting_review', CompileStepAwaitingReviewPayloadSchema),
  event('compile_step_resolved', CompileStepResolvedPayloadSchema),
  event('compile_convergence_exceeded', CompileConvergenceExceededPayloadSchema),

  // Steps and their tests
  event(
    'step_state_changed',
    z.object({
      stepId: text,
      prevState: AuthoringStepStateSchema,
      nextState: AuthoringStepStateSchema,
      cascadeReason: text,
      affectedStepIds: texts,
      reason: text,
    }),
  ),
  event(
    'repair_proposed',
    z.object({
      stepId: text,
      repairEventId: text,
      failureClass: text,
      proposedPatch: z.unknown().default(null),
      userPrompt: text.optional(),
      testRunId: text,
    }),
  ),
  event(
    'repair_applied',
    z.object({ stepId: text, repairEventId: text, outcome: z.literal('fixed'), testRunId: text }),
  ),
  event('repair_failed', z.object({ stepId: text, repairEventId: text, reason: text, testRunId: text })),
  event('graph_prefix_started', z.object({ sessionId: text, throughStepId: text, stepIds: texts })),
  event(
    'graph_prefix_complete',
    z.object({
      sessionId: text,
      throughStepId: text,
      completedSteps: texts,
      failedAt: text.optional(),
      errorMessage: text.optional(),
      semanticDiagnostic: z.unknown().optional(),
    }),
  ),

  // The whole draft
  event('chain_rehearsal_started', z.object({ runId: text, revision: count })),
  event(
    'chain_rehearsal_completed',
    z.object({
      runId: text,
      revision: count,
      status: z.enum(['passed', 'failed']),
      failureMessage: text.optional(),
    }),
  ),
  event('chain_rehearsal_stale', z.object({ runId: text, prevRevision: count, currentRevision: count })),
  event(
    'output_preview',
    z.object({
      format: text,
      destination: text,
      description: text,
      skeletonContent: text,
      stepId: text.optional(),
    }),
  ),
  event(
    'chat_message',
    z.object({ chatSessionId: text, messageId: text, role: z.literal('assistant'), content: text }),
  ),
  event('error', z.object({ code: text, message: text, stepId: text.optional() })),
]);
/**
 * The type after parsing, with defaults filled in. A `repair_proposed` whose `proposedPatch` was
 * undefined loses that key in JSON and gets null for it when it is parsed.
 */
export type AuthoringEvent = z.infer<typeof AuthoringEventSchema>;
export type AuthoringEventType = AuthoringEvent['type'];
/**
 * Picks the union's member by its `type` and takes the payload from it: for
 * 'compile_question_raised' that gives `{ questionCount: number }`. Given several types at once,
 * it yields the union of their payloads.
 */
export type AuthoringEventPayload<Type extends AuthoringEventType> = Extract<
  AuthoringEvent,
  { type: Type }
>['payload'];
