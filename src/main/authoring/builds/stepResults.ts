/*
 * Shapes what became of a step's build into a BuildStepResult. For a build that has ended or is
 * waiting, the step's record decides whether it passed; otherwise the latest error and the reason
 * for the halt are joined into an observation, from which the failure class and the recommended
 * change are derived. Builds that were refused, cancelled or are still running have builders of
 * their own. The loop breaker takes such a result and compares it with the session's previous
 * failure, held in memory, to notice a repeat.
 */
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { BuildStepFailure, BuildStepResult, RecommendedChange } from '#shared/schemas/buildResult.ts';
import type { CompileSession } from '#shared/schemas/compileSession.ts';
import { listAttemptsForStep } from '../buildState/compileSessions.ts';
import { readForStep } from '../buildState/escalationLog.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { askUser, deriveFailureClass, deriveRecommendedChange, stop } from './recommendedChange.ts';

/**
 * The second equal failure in a row already trips the breaker. The LOOP_DETECTED text says
 * "twice", so the two must change together.
 */
const STREAK_THRESHOLD = 2;

export const OUT_OF_TIME = 'The build ran out of time. Accepted steps are kept; build again to go on.';

/**
 * Three of these keys are the answers of passedStatus. The fourth, awaiting_review, is taken from
 * the state of the build.
 */
const PASSED = {
  validated: 'The step passed its test.',
  mocked:
    'The step passed with its write mocked; nothing was sent. Only the owner can choose "Run for real".',
  skipped: 'The owner skipped the step; it was not tested live.',
  awaiting_review: "The step passed its test and waits for the owner's review. Do not start another build.",
};

/** A build that did not get as far as a result. */
export const refusedBuild = (
  observation: string,
  recommendedChange: RecommendedChange,
  errorMessage: string,
  rest: Partial<BuildStepFailure> = {},
): BuildStepFailure => ({
  ok: false,
  status: 'failed',
  stepId: '',
  compileSessionId: '',
  failureClass: 'structural',
  observation,
  recommendedChange,
  latestFailure: { errorMessage },
  attempts: 0,
  costUsd: 0,
  elapsedMs: 0,
  ...rest,
});

/**
 * The caller's fields are spread last, here and in refusedBuild, so the real figures replace the
 * zeros and the empty ids.
 */
export const cancelledBuild = (rest: Partial<BuildStepFailure>): BuildStepFailure =>
  refusedBuild(
    'Build was cancelled before reaching a terminal state.',
    stop('User cancelled the build.'),
    'cancelled',
    {
      status: 'cancelled',
      failureClass: 'user_owned',
      ...rest,
    },
  );

/**
 * The result is ok because only the waiting has ended, not the build. The note carries the id that
 * is needed to ask again later.
 */
export const buildResultForCapFired = (
  { id: compileSessionId }: CompileSession,
  stepId: string,
  capSeconds: number,
): BuildStepResult => ({
  ok: true,
  status: 'running_in_background',
  stepId,
  compileSessionId,
  capSeconds,
  note: `Build is still running after ${capSeconds}s. Use get_build_status with compileSessionId="${compileSessionId}" to check back, or narrate progress on other steps while this one continues in the background.`,
});

/**
 * Meant for a step that has passed, since it does not check this itself. The skip is looked at
 * first, so a skipped step in mocked mode is reported as skipped; any mode other than mocked
 * counts as validated.
 */
export function passedStatus({ lastTestStatus, validationMode }: AuthoringStepStateRecord) {
  if (lastTestStatus === 'acknowledged_skip') return 'skipped';
  return validationMode === 'mocked' ? 'mocked' : 'validated';
}

/** A compile error explains a failed test, so it comes first. */
function latestFailureOf({ compileDiagnostics }: AuthoringSession, record: AuthoringStepStateRecord) {
  // Advisory errors do not stop a step and are passed over. The first other error on this step is
  // used.
  const error = compileDiagnostics?.compilationErrors.find(
    ({ stepId, severity }) => stepId === record.stepId && severity !== 'advisory',
  );
  if (error)
    return {
      message: error.message,
      code: error.code,
      planCode: error.code,
      policyReason: error.policyReason,
    };
  // The history counts only while the last test is a failed one. A failure that a later pass has
  // made obsolete is not reported.
  const failure = record.lastTestStatus === 'failed' ? record.failureHistory.at(-1) : undefined;
  // No revision of the plan mends a sign-in, a quota or an outage.
  const planCode = failure?.class === 'compile_miss' ? failure.code : undefined;
  // The code is what gets reported and what the loop breaker compares, while planCode alone steers
  // the class. A failed test of another class than compile_miss thus keeps its code in the result
  // but is classed as if it had none.
  return { message: failure?.message, code: failure?.code, planCode, policyReason: undefined };
}

/**
 * The first reason that applies wins, from the build as a whole down to the step. Undefined means
 * that the build has nothing to add to the error itself.
 */
function whyNotBuilt(build: CompileSession, { stepId, state }: AuthoringStepStateRecord): string | undefined {
  if (build.state === 'timed_out') return OUT_OF_TIME;
  if (build.cancelReason) return build.cancelReason;
  if (state === 'blocked_on_upstream')
    return 'A step that it reads from has produced no data yet. Build that one first.';
  if (state === 'demoted') return 'The step was removed from the plan.';
  // Only the newest escalation of the step is considered, and only while its outcome is pending;
  // an older one that is still pending is not used in its place.
  const escalated = readForStep(build.authoringSessionId, stepId).findLast(
    ({ eventType }) => eventType === 'escalation',
  );
  return escalated?.outcome === 'pending' ? (escalated.observation ?? undefined) : undefined;
}

/** Of a build that has ended, or waits for somebody. */
export function buildResultFromTerminalState(build: CompileSession, stepId: string): BuildStepResult {
  const { id: compileSessionId, authoringSessionId, state } = build;
  const session = authoringSessionService.getById(authoringSessionId);
  const record = stepStateService.find(authoringSessionId, stepId);
  const step = record?.physicalStepSnapshot;
  // A missing record and a record without a snapshot are treated alike: there is no step to
  // describe or to recommend a change for.
  if (!step) {
    return refusedBuild(
      `Step "${stepId}" not found in the session's physical plan.`,
      stop('Step missing — propose_semantic_plan may have removed it.'),
      'Step not found in plan.',
      { stepId, compileSessionId },
    );
  }
  // The attempts are those of this step, but the cost and the time are those of the whole build.
  const figures = {
    stepId,
    compileSessionId,
    attempts: listAttemptsForStep(compileSessionId, stepId).length,
    costUsd: build.budgetSpentUsd,
    elapsedMs: build.wallClockElapsedMs,
  };
  // Comes before the check for a pass, so even a step that had passed is reported as cancelled
  // when its build was.
  if (state === 'cancelled') return cancelledBuild(figures);
  const isCurrent = build.currentStepId === stepId;
  // A pass does not count while the build has stopped on this very step in another state. If it
  // timed out there, the result is a failure with the OUT_OF_TIME text, whatever the record says.
  if (hasPassed(record) && (state === 'completed' || state === 'awaiting_review' || !isCurrent)) {
    // Only the step on which the build stands is waiting for review. One that passed earlier in
    // the same build keeps its own status.
    const status = state === 'awaiting_review' && isCurrent ? state : passedStatus(record);
    return { ...figures, ok: true, status, observation: PASSED[status] };
  }
  const { message, code, planCode: errorCode, policyReason } = latestFailureOf(session, record);
  // The set drops the message if it equals the reason, and the filter drops whichever is missing.
  // A timeout together with an error reads as the two sentences one after the other.
  const observation =
    [...new Set([whyNotBuilt(build, record), message])].filter(Boolean).join(' ') ||
    'The step has not been built.';
  const failureClass = deriveFailureClass({ state, errorCode, policyReason });
  const recommendedChange = deriveRecommendedChange({ failureClass, errorCode, observation, step });
  return {
    ...figures,
    ok: false,
    status: 'userQuestion' in recommendedChange ? 'needs_input' : 'failed',
    failureClass,
    observation,
    recommendedChange,
    latestFailure: { errorMessage: message ?? observation, errorCode: code },
  };
}

/**
 * One streak for each session. A failure of another step, or with another code, replaces it.
 */
const streaks = new Map<string, { fingerprint: string; count: number }>();

export const resetBuildLoopTracker = (sessionId: string): void => void streaks.delete(sessionId);

function recordBuildFailure(sessionId: string, errorCode: string | undefined, stepId: string) {
  const fingerprint = `${errorCode ?? ''}|${stepId}`;
  const before = streaks.get(sessionId);
  // With code E on step s1 twice, the count goes from 1 to 2 and the breaker trips. E, then F,
  // then E again stays at 1 each time, because only the failure directly before is compared.
  const count = before?.fingerprint === fingerprint ? before.count + 1 : 1;
  const loopDetected = count >= STREAK_THRESHOLD;
  // A tripped streak is forgotten, so the next equal failure starts at 1 and the owner is not
  // asked after each one. A failure with neither code nor step cannot be told from others and is
  // not counted.
  if (loopDetected || fingerprint === '|') streaks.delete(sessionId);
  else streaks.set(sessionId, { fingerprint, count });
  return { loopDetected };
}

/** The same failure of the same step, twice in a row, becomes a question for the owner. */
export function applyBuildStepLoopBreaker(sessionId: string, result: BuildStepResult): BuildStepResult {
  if (result.ok) resetBuildLoopTracker(sessionId);
  // A cancelled build neither counts nor resets. The same failure before and after a cancellation
  // still trips the breaker.
  if (result.ok || result.status === 'cancelled') return result;
  if (!recordBuildFailure(sessionId, result.latestFailure.errorCode, result.stepId).loopDetected)
    return result;
  return {
    ...result,
    loopDetected: true,
    observation: `LOOP_DETECTED: build_step returned the same errorCode + stepId twice in a row — the repair loop is not converging. ${result.observation}`,
    recommendedChange: askUser(
      `Building step "${result.stepId}" keeps failing the same way. Can you clarify what this step should do, or should we drop it?`,
    ),
  };
}
