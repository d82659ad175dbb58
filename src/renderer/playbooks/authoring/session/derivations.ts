/*
 * Answers questions about a session by reading its event log backwards: the newest event of the
 * relevant types decides, and older ones are overruled. Nothing is remembered between calls, so
 * the same events give the same answer. Only the pending input is read from a separate list
 * instead of the log. The event functions depend on the log running from oldest to newest.
 */
import type { AuthoringEvent, AuthoringEventType } from '#shared/schemas/authoringEvent.ts';
import type { CompileStepAwaitingReviewPayload } from '#shared/schemas/compileEvents.ts';
import type { PendingInputEntry } from '#shared/schemas/planView.ts';
import type { StepFailure } from '../stepTrack.ts';

/** The oldest comes first. */
export type Events = readonly AuthoringEvent[];

/**
 * Applied after steps that have recovered are left out, so those take up no place.
 */
const MAX_FAILURES = 5;
/**
 * The literal types let newestOf narrow the payload of the event it returns.
 */
export const BUILD_ENDINGS = [
  'compile_session_completed',
  'compile_session_cancelled',
  'compile_session_timed_out',
] as const;

/**
 * Events of other types are skipped, however recent. Callers name both the event they want and
 * those that cancel it, then check which one came back.
 */
export function newestOf<Type extends AuthoringEventType>(events: Events, ...types: Type[]) {
  return events.findLast((event): event is Extract<AuthoringEvent, { type: Type }> =>
    types.some((type) => type === event.type),
  );
}

/**
 * A resolution or a build's ending clears the review without comparing step ids, so this holds for
 * one review at a time.
 */
export function deriveCurrentStepReview(events: Events): CompileStepAwaitingReviewPayload | undefined {
  const newest = newestOf(events, 'compile_step_awaiting_review', 'compile_step_resolved', ...BUILD_ENDINGS);
  return newest?.type === 'compile_step_awaiting_review' ? newest.payload : undefined;
}

/** What the session waits for from the owner. */
export function derivePendingArbiter(pendingInput: readonly PendingInputEntry[] = []) {
  // While the plan view is still loading the list defaults to empty, and nothing counts as
  // pending.
  const gates = pendingInput.filter((entry) => entry.kind === 'chat_gate');
  const review = pendingInput.find((entry) => entry.kind === 'step_review');
  const has = (kind: PendingInputEntry['kind']) => pendingInput.some((entry) => entry.kind === kind);
  // A draft gate can come as a stage gate or as a chat gate with a confirmation panel, and either
  // is enough.
  return {
    reviewPending: review !== undefined,
    review: review && { compileSessionId: review.compileSessionId, stepId: review.stepId },
    compileQuestionPending: has('compile_question'),
    draftGatePending: has('stage_gate') || gates.some(({ panelType }) => panelType === 'confirmation'),
    convergence: pendingInput.find((entry) => entry.kind === 'convergence'),
    chatGateInputIds: gates.map(({ inputId }) => inputId),
    isEmpty: pendingInput.length === 0,
  };
}

interface ChainRehearsalActivity {
  kind: 'started' | 'completed' | 'stale';
  runId: string;
  status?: 'passed' | 'failed';
  failureMessage?: string | undefined;
}

/**
 * The newest of the three events wins, so a rehearsal that completed and then went stale is
 * reported as stale, without its former status.
 */
export function deriveLatestChainRehearsalActivity(events: Events): ChainRehearsalActivity | undefined {
  const newest = newestOf(
    events,
    'chain_rehearsal_started',
    'chain_rehearsal_completed',
    'chain_rehearsal_stale',
  );
  if (!newest) return undefined;
  const { runId } = newest.payload;
  if (newest.type !== 'chain_rehearsal_completed') {
    return { kind: newest.type === 'chain_rehearsal_stale' ? 'stale' : 'started', runId };
  }
  const { status, failureMessage } = newest.payload;
  return { kind: 'completed', runId, status, failureMessage };
}

/** A step's id alone says that nothing is wrong with it any more. */
function verdictOf({ type, payload }: AuthoringEvent): StepFailure | string | undefined {
  // There are three answers: a failure, a bare step id that clears the step, and undefined for
  // events that say nothing about it.
  switch (type) {
    case 'step_state_changed':
      // Moving to failed carries no message, so it passes no verdict and leaves an older error or
      // proposal in force. A move to another state clears the step.
      return payload.nextState === 'failed' ? undefined : payload.stepId;
    case 'repair_applied':
    case 'repair_failed':
      return payload.stepId;
    case 'repair_proposed': {
      // The message falls back to a general sentence only when the prompt is undefined.
      const { stepId, userPrompt: message = 'Step needs attention', repairEventId, failureClass } = payload;
      // Without a patch there is nothing to accept.
      return { stepId, message, failureClass, ...(payload.proposedPatch ? { repairEventId } : {}) };
    }
    case 'error': {
      const { code, stepId, message } = payload;
      // Only failed step tests that name their step count here. Other errors leave the verdicts as
      // they are.
      return code === 'test_step_failed' && stepId ? { stepId, message } : undefined;
    }
    default:
      return undefined;
  }
}

/** The newest comes first. */
export function deriveLatestFailures(events: Events): StepFailure[] {
  // Filled from the newest event back, and the first verdict on a step stays. Cleared steps are
  // entered too: for a failure followed by a move to testing, the clearing is met first and blocks
  // the older failure.
  const decided = new Map<string, StepFailure | string>();
  for (const verdict of events.toReversed().map(verdictOf)) {
    if (verdict === undefined) continue;
    const stepId = typeof verdict === 'string' ? verdict : verdict.stepId;
    if (!decided.has(stepId)) decided.set(stepId, verdict);
  }
  return [...decided.values()].filter((verdict) => typeof verdict !== 'string').slice(0, MAX_FAILURES);
}

export interface DraftingStall {
  eventId: string;
  diagnosis: string;
  attemptCount: number;
  escapeHatch: 'retry' | 'manual_step_entry';
}

/**
 * Moving to failed counts as progress as well, since only demoted is excluded. A compile that
 * ended without success does not.
 */
const isProgress = ({ type, payload }: AuthoringEvent): boolean =>
  type === 'promoted' ||
  type === 'semantic_plan_changed' ||
  type === 'compile_question_raised' ||
  (type === 'compile_complete' && payload.ok) ||
  (type === 'step_state_changed' && payload.nextState !== 'demoted');

export function deriveLatestDraftingStall(
  events: Events,
  currentCompile: { status: string; questions: unknown[] } | undefined,
): DraftingStall | null {
  // A question to the owner takes precedence, even if the newest event is a failed draft.
  if (currentCompile?.status === 'needs_input' || currentCompile?.questions.length) return null;
  // One search for both kinds shows which came last: a failure followed by progress is no longer a
  // stall.
  const newest = events.findLast((event) => event.type === 'authoring_drafting_failed' || isProgress(event));
  if (newest?.type !== 'authoring_drafting_failed') return null;
  const { diagnosis, attemptCount, escapeHatch } = newest.payload;
  return { eventId: newest.eventId, diagnosis, attemptCount, escapeHatch };
}
