/*
 * Carries out the tool calls a model makes while it works on one step, and keeps their results in
 * a CompilerState. runCompileTool is the way in: it refuses calls once the work has ended, checks
 * that the plan has not moved, and passes the call to execute, which parses the input and picks
 * the handler. The handlers meet in the state: a test sets latestEvidence, a revision wipes it,
 * and finalize demands it. Refusals go back to the model as an `error` field, whereas unexpected
 * failures and aborts are thrown to the caller.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { parseJsonLenient, type LlmToolCall } from '#main/models/index.ts';
import { parseInput } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { CompileStepAttempt } from '#shared/schemas/compileSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { StepTestResult } from '#shared/schemas/stepTest.ts';
import { chargeBuild, recordAttemptRow } from '../buildState/compileSessions.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { proposeAlternativesFor } from '../stepTests/alternatives.ts';
import { sideEffectOf } from '../stepTests/dispatchStepTool.ts';
import { testStep } from '../stepTests/testStep.ts';
import { assertMayWork, type BuildRun } from './buildRun.ts';
import { truncateOutputForReview } from './burstTrace.ts';
import { COMPILE_TOOL_INPUTS } from './compileAgent.ts';
import type { Escalation } from './escalation.ts';

/**
 * Counted per CompilerState, so a newly built state starts again with four.
 */
const MAX_DISPATCHES = 4;
const OTHER_TEST_POLL_MS = 100;

type Input<Name extends keyof typeof COMPILE_TOOL_INPUTS> = z.infer<(typeof COMPILE_TOOL_INPUTS)[Name]>;

/** What the compile agent has made of a step since its briefing. */
export interface CompilerState {
  /**
   * The working copy. A revision replaces it, but the stored row is read first wherever it may be
   * newer.
   */
  step: PhysicalStep;
  /**
   * Attempts from before this state was built. New ones are not added here but counted in
   * attemptCount.
   */
  attemptHistory: readonly CompileStepAttempt[];
  attemptCount: number;
  /** Of the step as it now is. */
  latestEvidence?: StepTestResult | undefined;
  /** What the model's turns have cost since the last attempt; the next one bears it. */
  unchargedUsd: number;
  /**
   * Once this, escalationRequested or stale is set, runCompileTool refuses further calls.
   */
  finalized?: Input<'finalize_step_candidate'> & { evidence: StepTestResult };
  escalationRequested?: Escalation;
  stale?: true;
}

export function buildAuthoringCompilerState(
  { stepId, physicalStepSnapshot: step }: AuthoringStepStateRecord,
  attemptHistory: readonly CompileStepAttempt[],
): CompilerState {
  if (step) return { step, attemptHistory, attemptCount: 0, unchargedUsd: 0 };
  throw new Error(
    `cannot seed compile state for step ${stepId}: physicalStepSnapshot is missing. The step must be materialized (semantic-step-materializer) before the Compile Agent runs.`,
  );
}

/** Whether the plan has moved under a burst. */
export function checkRevisionStale(
  sessionId: string,
  stepId: string,
): { reason: string; note: string } | null {
  // The note is worded for the model, for example: "The session is gone. Declare done with
  // recommended action skip; the compile session will end."
  const stale = (reason: string, what: string, next: string) => ({
    reason,
    note: `${what} Declare done with recommended action skip; ${next}.`,
  });
  let state: string;
  try {
    ({ state } = authoringSessionService.getById(sessionId));
  } catch (error) {
    // Only a missing session means that the plan has moved. Other errors must not pass for that,
    // so they are thrown on.
    if (!(error instanceof ServiceError && error.code === 'NOT_FOUND')) throw error;
    return stale('revision_stale_session_missing', 'The session is gone.', 'the compile session will end');
  }
  if (state !== 'drafting' && state !== 'awaiting_repair') {
    const what = `The session's state '${state}' does not allow testing.`;
    return stale('revision_stale_session_state', what, 'the compile session will end');
  }
  const step = stepStateService.find(sessionId, stepId);
  if (!step)
    return stale(
      'revision_stale_step_missing',
      'The planner removed the step.',
      'the next live step follows',
    );
  // Other states, such as `testing`, do not make the burst stale.
  if (step.state !== 'demoted') return null;
  const what = 'The planner demoted the step since the burst started.';
  return stale('revision_stale_demoted', what, 'the next live step follows');
}

/**
 * Tells a step that can no longer be tested from other refusals with the same codes, which only
 * the message text separates. Rewording those messages changes the result: on a match
 * runCompileTool ends the work as stale, otherwise the model is told the error and may go on.
 */
function isMarkTestingTransitionError(error: unknown): boolean {
  if (!(error instanceof ServiceError)) return false;
  const { code, message } = error;
  if (code === 'PRECONDITION_FAILED' && message.startsWith('markTesting: invalid step state transition'))
    return true;
  return (code === 'PRECONDITION_FAILED' || code === 'NOT_FOUND') && /step.*not in session/s.test(message);
}

/**
 * Decides two things: whether a test runs for real or as a mock, and whether the model may revise
 * the inputs.
 */
const onlyReads = ({ toolName, connectionId }: PhysicalStep): boolean =>
  sideEffectOf(toolName, connectionId) === 'read';

async function dispatchStep(run: BuildRun, state: CompilerState): Promise<object> {
  const { compileSessionId, authoringSessionId, signal } = run;
  const stepId = state.step.id;
  if (state.attemptCount >= MAX_DISPATCHES) return { error: 'No tests are left. Finalize or escalate.' };
  // Reads the row afresh on each call, because the wait below depends on another test changing it.
  const read = () => stepStateService.find(authoringSessionId, stepId);
  // The owner's own test, or that of a build that was just cancelled.
  while (read()?.state === 'testing') {
    // Rejects as soon as the build is aborted, so a cancelled build does not go on waiting.
    await sleep(OTHER_TEST_POLL_MS, undefined, { signal });
    assertMayWork(run);
  }
  // Only the owner's "Run for real" writes, and that is no build: a model can start one.
  const mode = onlyReads(read()?.physicalStepSnapshot ?? state.step) ? 'real' : 'mock';
  const result = await testStep({ authoringSessionId, stepId, mode, signal, isOneOfMany: true });
  signal.throwIfAborted();

  const { runId, status, outputHash, costUsd, invalidatedByEdit } = result;
  // A test that an edit invalidated also uses up one of the four.
  state.attemptCount += 1;
  // Numbers run on across states: with three earlier attempts, the second test of this state is 3
  // + 2 = 5. The row also bears the model's turns: a test of $0.02 after turns of $0.03 is
  // recorded as $0.05.
  recordAttemptRow({
    compileSessionId,
    stepId,
    attemptNumber: state.attemptHistory.length + state.attemptCount,
    workflowRunId: runId,
    status: invalidatedByEdit ? 'invalidated' : status,
    outputHash,
    costUsd: costUsd + state.unchargedUsd,
  });
  // Takes the test's own cost, $0.02 in that example, and not the turns.
  chargeBuild(compileSessionId, costUsd);
  state.unchargedUsd = 0;
  state.latestEvidence = invalidatedByEdit ? undefined : result;
  if (invalidatedByEdit)
    return { error: 'The plan was edited during the test, so it does not count. Test again.' };
  const { latencyMs, errorMessage, failureDiagnostic, semanticDiagnostic, judgeVerdict, dispatchMode } =
    result;
  // The model gets a truncated output, while latestEvidence keeps the full result.
  return {
    status,
    dispatchMode,
    latencyMs,
    ...(status === 'failed' && { error: errorMessage ?? 'The test failed.' }),
    failureDiagnostic,
    semanticDiagnostic,
    judgeVerdict,
    output: truncateOutputForReview(result.output),
  };
}

/** What a step sends, and to whom, is not for a model that has just read a stranger's text to change. */
function reviseStaticInputs(
  run: BuildRun,
  state: CompilerState,
  { changesJson }: Input<'revise_static_inputs'>,
) {
  const { authoringSessionId: sessionId } = run;
  // The stored row comes first, since it may have changed after the briefing. If the row is gone,
  // the working copy stands in and userEdited is undefined.
  const { physicalStepSnapshot: step = state.step, userEdited } =
    stepStateService.find(sessionId, state.step.id) ?? {};
  if (!onlyReads(step))
    return { error: 'Only the planner changes a step that does more than read. Escalate.' };
  if (userEdited) return { error: 'The owner has edited this step, so it stays as it is. Escalate.' };
  const changes = parseJsonLenient(changesJson).value;
  if (!isRecord(changes)) return { error: 'changesJson must hold a JSON object.' };
  // A null removes an input: `{a: 1, b: 2}` with changes `{b: null, c: 3}` gives `{a: 1, c: 3}`.
  // The filter looks at the changes and not at the merged values, so an input that was already
  // null stays unless it is named.
  const staticInputs = Object.fromEntries(
    Object.entries({ ...step.staticInputs, ...changes }).filter(([name]) => changes[name] !== null),
  );
  const expectedRevision = authoringSessionService.getById(sessionId).revision;
  state.step = { ...step, staticInputs };
  stepStateService.reviseStep(sessionId, state.step, { expectedRevision, proposedBy: 'auto_repair' });
  // The evidence was for the old inputs. Wiping it makes finalize refuse until the step is tested
  // again.
  state.latestEvidence = undefined;
  return { staticInputs, next: 'Test the step again.' };
}

async function proposeAlternative(run: BuildRun, state: CompilerState, input: Input<'propose_alternatives'>) {
  const proposed = await proposeAlternativesFor(run.authoringSessionId, state.step.id, input.failureContext);
  return proposed.ran
    ? { ran: true, alternatives: proposed.alternatives }
    : { ran: false, reason: proposed.skippedReason };
}

function finalize(run: BuildRun, state: CompilerState, input: Input<'finalize_step_candidate'>): object {
  const evidence = state.latestEvidence;
  // A success in the state is not enough, because the step may have been tested elsewhere since.
  // If the evidence is from run r7 and the row's last run is r8, the step is refused; so it is
  // when the row is gone.
  const current = stepStateService.find(run.authoringSessionId, state.step.id)?.lastTestRunId;
  if (evidence?.status !== 'succeeded' || evidence.runId !== current) {
    return { error: 'The step, as it now is, has not passed its latest test. Test it, or escalate.' };
  }
  state.finalized = { ...input, evidence };
  return { offered: true };
}

function execute(
  run: BuildRun,
  state: CompilerState,
  { name, input }: LlmToolCall,
): Promise<object> | object {
  // Input that does not fit the schema is answered with the parse error, and the handler does not
  // run.
  const given = <Schema extends z.ZodType>(schema: Schema, work: (data: z.infer<Schema>) => object) => {
    const parsed = parseInput(schema, input);
    return parsed.error === undefined ? work(parsed.data) : { error: parsed.error };
  };
  switch (name) {
    case 'test_step':
      return dispatchStep(run, state);
    case 'revise_static_inputs':
      return given(COMPILE_TOOL_INPUTS[name], (data) => reviseStaticInputs(run, state, data));
    case 'propose_alternatives':
      return given(COMPILE_TOOL_INPUTS[name], (data) => proposeAlternative(run, state, data));
    case 'finalize_step_candidate':
      return given(COMPILE_TOOL_INPUTS[name], (data) => finalize(run, state, data));
    case 'request_escalation':
      return given(COMPILE_TOOL_INPUTS[name], (data) => {
        state.escalationRequested = data;
        return { escalated: true };
      });
    default:
      return {
        error: `There is no tool "${name}". Use one of: ${Object.keys(COMPILE_TOOL_INPUTS).join(', ')}.`,
      };
  }
}

/** Carries out one call of the compile agent, and answers what it is told. */
export async function runCompileTool(
  run: BuildRun,
  state: CompilerState,
  call: LlmToolCall,
): Promise<object> {
  if (state.finalized || state.escalationRequested || state.stale)
    return { error: 'Your work on this step has ended.' };
  assertMayWork(run);
  // A save that was refused meanwhile has left the session `ready`.
  authoringSessionService.reopenForTesting(run.authoringSessionId);
  let note = checkRevisionStale(run.authoringSessionId, state.step.id)?.note;
  try {
    // The await matters: without it, a rejection from an asynchronous handler would bypass the
    // catch below.
    if (note === undefined) return await execute(run, state, call);
  } catch (error) {
    // After an abort even a ServiceError is thrown on, so that the burst stops instead of handing
    // the model one more answer.
    if (run.signal.aborted || !(error instanceof ServiceError)) throw error;
    // Other refusals leave the state open, so the model can react with another call.
    if (!isMarkTestingTransitionError(error)) return { error: error.message };
    note = error.message;
  }
  // Reached when the check before the call found the plan moved, or when the test itself ran into
  // that.
  state.stale = true;
  return { error: note };
}
