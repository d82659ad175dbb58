/*
 * Tests one authoring step on its own and stores the result on the step. Arguments are worked out
 * first, then a run is opened and the step marked as testing, and only then does the trial start.
 * The trial takes one of three paths: a check that the tools exist, a mock output, or a dispatch
 * whose output is validated by rule and, on request, by a model. Its outcome travels as a Trial to
 * the recording stage, which closes the run, updates the step's state and follows up on failures.
 * The run id ties together the dispatch, the model usage, the cost and the stored result.
 */
import { redactSecretsDeep } from '#main/connections/index.ts';
import { getDb, timestamp } from '#main/db/index.ts';
import { costOfRun } from '#main/engine/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { withUsageAttribution } from '#main/models/index.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { ValidationMode } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { RepairEvent } from '#shared/schemas/repairEvent.ts';
import type { StepTestResult } from '#shared/schemas/stepTest.ts';
import type { ValidationEvidence } from '#shared/schemas/validationEvidence.ts';
import { recordAndPublish, writeAndPublish } from '../events/eventLog.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { maybeSuggestRepairAfterFailure } from '../steps/repairLadder.ts';
import { requireStepRow, type StepRow } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import {
  deriveDispatchMode,
  dispatchStepTool,
  notRegistered,
  resolveMockOutput,
  resolveStepTool,
  sideEffectOf,
} from './dispatchStepTool.ts';
import { classifyTestStepFailure } from './failures.ts';
import { renderRequirements, resolvesPerRecord, unfilledRunInputs, type Args } from './inputs.ts';
import {
  captureStepObservation,
  recordStepPredictionMetric,
  resolvePredictedRecordFields,
  summarizeObservation,
} from './observation.ts';
import { hashOutput, truncateForResult } from './outputs.ts';
import { dispatchWithRetries, proposeRepair, settleRepair } from './repairs.ts';
import { judgeStepOutput } from './stepJudge.ts';
import { argumentsOfTest, type TestArguments } from './testArguments.ts';
import { appendTestActivityRow, closeTestRun, liveTests, openTestRun, shownInputs } from './testRecords.ts';
import { validateRehearsalResult } from './validators.ts';

const log = createLogger('step-tests');

const MAX_ERROR_CHARS = 2000;

/**
 * Stands in as the output of a step that passed its check without being dispatched, so the owner
 * reads an explanation where a result would otherwise be.
 */
const BINDING_VALIDATED_OUTPUT = {
  status: 'ready',
  summary: 'Ready to run.',
  detail:
    'This step decides what to do when your job actually runs — nothing runs now, during setup, so there is no result to preview yet.',
};

export interface StepTestRequest {
  authoringSessionId: string;
  stepId: string;
  sampleInputs?: Args | undefined;
  /** "Run for real": one call of a tool that writes. Only from the owner's procedures, never from a model. */
  confirmWrite?: boolean | undefined;
  /**
   * Only 'mock' is ever compared, so 'real' and undefined take the same path. A step bound in the
   * run ignores 'mock' as well, because tryStep looks at that first.
   */
  mode?: 'real' | 'mock' | undefined;
  /** What a pass counts as, in place of how the step was tested. */
  validationMode?: ValidationMode | undefined;
  /** A model gives its verdict on what a read has returned. */
  judgeOutput?: boolean | undefined;
  /** One of many tests: a pass leaves no line in the planner's chat. */
  isOneOfMany?: boolean | undefined;
  /** The repair that this test tries. */
  repairEventId?: string | undefined;
  signal?: AbortSignal | undefined;
}

/**
 * What one test carries from stage to stage. The row is read before the step is marked as testing,
 * so its failure count doesn't include this test.
 */
interface Test extends TestArguments {
  request: StepTestRequest;
  session: AuthoringSession;
  row: StepRow;
  step: PhysicalStep;
  runId: string;
}

/** What came of a test, before it is recorded. */
interface Trial extends Pick<
  StepTestResult,
  'status' | 'dispatchMode' | 'output' | 'errorMessage' | 'skippedReason' | 'semanticDiagnostic'
> {
  validationMode: ValidationMode;
  latencyMs?: number;
  evidence?: ValidationEvidence;
  retries?: RepairEvent[];
}

const writes = (step: PhysicalStep) => sideEffectOf(step.toolName, step.connectionId) === 'write';

/** An agent picks the tools or writes the arguments when the job runs. Such a step is never dispatched. */
const isBoundInRun = (step: PhysicalStep) =>
  step.stepType === 'judgment' || !step.toolName || resolvesPerRecord(step);

/**
 * Secrets are redacted before the text is cut: the other way round, a secret split at the limit
 * might no longer be recognised. An empty message gets a fixed sentence, so a failed trial has an
 * errorMessage in every case.
 */
const failed = (error: string): Trial => ({
  status: 'failed',
  validationMode: 'failed',
  dispatchMode: deriveDispatchMode({ errorMessage: error }),
  errorMessage: redactSecretsDeep(error).slice(0, MAX_ERROR_CHARS) || 'The tool failed without saying why.',
});

/**
 * Passes a step without calling anything, provided its tools resolve. The step's own tool is
 * looked up first, then the allowed ones in order, and the first unknown name fails the test. With
 * no toolName and allowedTools ['a', 'b'] where only 'a' resolves, the failure names 'b'. A step
 * with neither passes.
 */
function runJudgmentBoundValidation({ step, request }: Test): Trial {
  const { toolName, allowedTools = [] } = step;
  const unknown =
    toolName && !resolveStepTool(step)
      ? toolName
      : allowedTools.find((name) => !resolveStepTool({ toolName: name }));
  if (unknown) return failed(notRegistered(unknown));
  const validationMode = request.validationMode ?? 'binding_validated';
  return {
    status: 'succeeded',
    dispatchMode: 'judgment_bound',
    validationMode,
    output: BINDING_VALIDATED_OUTPUT,
  };
}

/**
 * Gathers what the rule-based validator needs from the session. A throw gives undefined, which the
 * caller reads as no finding and no diagnostic, so trouble in the validator can't fail a step
 * whose tool has answered.
 */
function runRehearsalResultValidator({ session, step, toolArgs }: Test, toolOutput: unknown) {
  try {
    // The plan's operation is the one that shares the step's id. Without it, or without its
    // entityType, the requirements stay undefined and the session's constraints are not used
    // either.
    const operation = session.semanticPlan?.operations.find(({ id }) => id === step.id);
    const type = operation?.entityType;
    const constraints = session.requirements?.constraints ?? [];
    const requirements = type ? { entity: { type, pluralLabel: type }, constraints } : undefined;
    const input = { physicalStep: step, resolvedToolArgs: toolArgs, toolOutput, operation, requirements };
    const { validator, diagnostic } = validateRehearsalResult(input);
    // The name is taken off the finding that goes into the evidence; the diagnostic still carries
    // it as validatorName.
    const { name: _, ...finding } = validator;
    return redactSecretsDeep({
      finding,
      diagnostic: diagnostic && { ...diagnostic, toolArgs: shownInputs(toolArgs) },
    });
  } catch (err) {
    log.warn({ err, stepId: step.id }, 'rehearsal validator threw (non-fatal); treating as ok');
    return undefined;
  }
}

/**
 * Asks a model about the output. The answer is advice kept in the evidence: a judge that didn't
 * run or that threw gives undefined, and the step's pass stands either way.
 */
async function judge({ session, step, runId }: Test, output: unknown): Promise<ValidationEvidence['judge']> {
  try {
    const judged = await judgeStepOutput({
      workspaceId: session.workspaceId,
      authoringSessionId: session.id,
      runId,
      step,
      output,
      outputHash: hashOutput(output),
      sessionObjective: session.intent.objective || session.intent.raw,
      requirementsSummary: renderRequirements(session) || undefined,
    });
    if (!judged.ran) return undefined;
    return { verdict: judged.verdict, missingSignals: judged.missingSignals, suggestion: judged.suggestion };
  } catch (err) {
    log.warn({ err, stepId: step.id }, 'step judge failed (non-fatal)');
    return undefined;
  }
}

/**
 * Calls the tool and turns the outcome into a Trial: skipped, failed by the tool, failed by the
 * validator, or succeeded. Only a validator severity of 'fail' overturns a successful call;
 * 'needs_review' still succeeds and carries its diagnostic along.
 */
async function runDispatch(test: Test): Promise<Trial> {
  const { session, step, runId, toolArgs, request } = test;
  const { authoringSessionId, confirmWrite, signal } = request;
  const call = {
    workspaceId: session.workspaceId,
    authoringSessionId,
    runId,
    toolArgs,
    givenAddresses: test.found,
    confirmWrite,
    signal,
  };
  const isWrite = writes(step);
  // The clock starts before the first attempt and stops after the last, so the latency of a
  // retried call covers all its attempts and the time between them.
  const startedAt = performance.now();
  const { outcome, retries } = await dispatchWithRetries(test, () => dispatchStepTool(step, call), signal);
  if (outcome.kind === 'skipped') {
    const skipped = { skippedReason: outcome.reason };
    return {
      status: 'skipped',
      validationMode: 'none',
      dispatchMode: deriveDispatchMode(skipped),
      ...skipped,
    };
  }
  const ofCall = { retries, latencyMs: Math.round(performance.now() - startedAt) };
  if (outcome.kind === 'failed') return { ...failed(outcome.error), ...ofCall };

  const { output } = outcome;
  const { finding, diagnostic } = runRehearsalResultValidator(test, output) ?? {};
  const checked = { ...ofCall, output, semanticDiagnostic: diagnostic, evidence: { validator: finding } };
  // The spread order matters little for status, since checked has none, but it adds the output and
  // evidence to the failure, so the owner can see what the tool returned.
  if (diagnostic?.severity === 'fail') return { ...failed(diagnostic.message), ...checked };
  // Writes are not judged, and neither is a read whose build has been aborted, which spares a
  // model call for a result that no one waits for.
  const verdict = request.judgeOutput && !isWrite && !signal?.aborted ? await judge(test, output) : undefined;
  return {
    ...checked,
    status: 'succeeded',
    dispatchMode: 'live',
    validationMode: request.validationMode ?? (isWrite ? 'live_side_effect' : 'dispatch_only'),
    evidence: { validator: finding, judge: verdict },
  };
}

/** A failure that the end of its build has brought about is none of the step's. */
async function runTrial(test: Test): Promise<Trial> {
  // Model calls made during the trial, such as the judge's, are booked under this run id, the same
  // id that record passes to costOfRun afterwards.
  const { session, runId, request } = test;
  const scope = { runId, agentId: plannerAgentId(session.workspaceId) };
  const trial = await withUsageAttribution(scope, () => tryStep(test));
  // Only failures are turned into skips. A step that had succeeded before the abort keeps its
  // result, while the error, output and retries of an aborted failure are dropped.
  if (trial.status !== 'failed' || !request.signal?.aborted) return trial;
  return { status: 'skipped', validationMode: 'none', dispatchMode: trial.dispatchMode };
}

/**
 * Picks the path, and the order is the rule: bound steps first, then mocks, then steps that wait
 * for the run, and a dispatch for what is left.
 */
async function tryStep(test: Test): Promise<Trial> {
  const { request, step, row, open } = test;
  if (isBoundInRun(step)) return runJudgmentBoundValidation(test);
  if (request.mode === 'mock') {
    const output = truncateForResult(resolveMockOutput(row, step));
    return { status: 'succeeded', dispatchMode: 'mocked', validationMode: 'mocked', output };
  }
  // It would only fail for want of what no test can give it.
  const waitsForRun = open.some(({ untilRun }) => untilRun) && !request.validationMode;
  // A write with open inputs still goes on to dispatch instead of being passed here. A request
  // that sets its own validationMode also skips this shortcut.
  if (waitsForRun && !writes(step)) return runJudgmentBoundValidation(test);
  return runDispatch(test);
}

/** A real message must not leave with a hole in it. */
function assertCompleteForReal(step: PhysicalStep, { toolArgs, open }: TestArguments): void {
  // Takes the names from the static inputs but the values from the resolved arguments, so a sample
  // value that fills a gap counts as filled.
  const fixed = Object.fromEntries(
    Object.keys(step.staticInputs ?? {}).map((name) => [name, toolArgs[name]]),
  );
  // Only the first gap is reported, static inputs before open bindings. If the static inputs are
  // complete and one open entry has toField 'body', the message names "body".
  const [missing] = [...unfilledRunInputs(fixed), ...open.map(({ toField }) => toField)];
  if (missing === undefined) return;
  throw new ServiceError(
    'PRECONDITION_FAILED',
    `This step has no value for "${missing}" yet, so nothing was done. Test the steps before it or give a sample value, then run it for real.`,
  );
}

/** Answers the shape of the output in one line. */
function observe({ session, step, runId }: Test, output: unknown): string | null {
  const { id: authoringSessionId, workspaceId } = session;
  const toolName = resolveStepTool(step);
  const seen = { workspaceId, authoringSessionId, stepId: step.id, toolName, runId, observedAt: timestamp() };
  const evidence = captureStepObservation({ ...seen, output });
  // Without evidence there is nothing to compare with a prediction, so no metric is recorded.
  if (!evidence) return null;
  recordStepPredictionMetric({
    ...seen,
    evidence,
    predictedFields: resolvePredictedRecordFields(session.id),
  });
  return summarizeObservation(evidence);
}

/**
 * Stores the trial, then tells the chat, settles the repair being tried and handles a new failure,
 * in that order. The step may have been edited while the tool ran; invalidated says so, and the
 * later stages depend on it.
 */
async function record(test: Test, revisionAtStart: number, trial: Trial): Promise<StepTestResult> {
  const { session, step, runId, request, samples } = test;
  // The first four fields are for the record, and the rest is returned to the caller as it stands.
  // Mocked and bound trials bring no retries or latency, hence the defaults.
  const { validationMode, evidence, retries = [], latencyMs = 0, ...told } = trial;
  const { status, dispatchMode, output, errorMessage, semanticDiagnostic } = told;
  const mocked = dispatchMode === 'mocked';
  // Only a missing output goes without a hash; null is an output and is hashed.
  const outputHash = output === undefined ? undefined : hashOutput(output);
  const failureDiagnostic = classifyTestStepFailure(errorMessage, step);
  const costUsd = costOfRun(runId);

  const inputs = { ...shownInputs(test.toolArgs), dispatchMode, ...(mocked && { mocked }) };
  // Closing the run and updating the step happen in one callback, so that they belong to the same
  // write, and the step's events go through its queue.
  const { finalState, invalidated } = writeAndPublish((_tx, queue) => {
    closeTestRun(runId, { error: errorMessage, output, inputs, cost: costUsd });
    return stepStateService.recordTestResult(
      {
        sessionId: session.id,
        stepId: step.id,
        runId,
        revisionAtStart,
        status,
        wasAfterRepair: request.repairEventId !== undefined,
        mocked,
        validationMode,
        validationEvidence: evidence,
        outputHash,
        errorMessage,
        costUsd,
        failure: failureDiagnostic && {
          class: failureDiagnostic.class,
          code: semanticDiagnostic?.code ?? failureDiagnostic.code,
        },
      },
      queue,
    );
  });

  // Only a live pass on an unedited step shows the real shape of the output. A mock, a binding
  // check or a result for an older revision would give false evidence to later predictions.
  const isProof = !invalidated && status === 'succeeded' && dispatchMode === 'live';
  const observed = (isProof && observe(test, output)) || undefined;
  const phase = status === 'succeeded' ? 'completed' : status;
  // In a batch, failures and skips still get their line; only passes are left out.
  if (!request.isOneOfMany || status !== 'succeeded')
    appendTestActivityRow({
      chatSessionId: session.chatSessionId,
      stepId: step.id,
      stepLabel: step.goal,
      toolName: step.toolName ?? step.allowedTools?.[0],
      runId,
      phase: invalidated ? 'invalidated' : phase,
      status,
      validationMode: invalidated ? 'invalidated' : validationMode,
      latencyMs,
      inputs: Object.keys(samples).length > 0 ? samples : null,
      output,
      errorMessage,
      skippedReason: mocked ? 'mocked' : told.skippedReason,
      mocked,
      semanticDiagnostic,
      observed,
    });
  // Before the new failure: the end of a repair takes its step off the window's list.
  if (request.repairEventId) {
    // Anything but a pass ends the repair as still failing, and that includes a skipped test.
    settleRepair(session.id, request.repairEventId, status === 'succeeded' ? 'fixed' : 'still_failing');
  }
  // A failure of an edited step belongs to a version that is gone, so it raises no error event and
  // no repair.
  if (!invalidated && failureDiagnostic) {
    const message = failureDiagnostic.originalMessage;
    recordAndPublish(session.id, 'error', { code: 'test_step_failed', stepId: step.id, message });
    // The count in the row dates from before this test, so one is added: a step that had failed
    // once before arrives here as 2.
    maybeSuggestRepairAfterFailure(session.id, step.id, test.row.consecutiveFailureCount + 1);
    await proposeRepair(test, failureDiagnostic, {
      retries,
      didWrite: dispatchMode === 'live' && writes(step),
    });
  }
  const judgeVerdict = evidence?.judge;
  const ofRecord = { runId, finalState, invalidatedByEdit: invalidated, outputHash, latencyMs, costUsd };
  return { ...told, ...ofRecord, failureDiagnostic, judgeVerdict };
}

/** Tests one step by itself. Throws when the test can't begin; every other trouble is a failed result. */
export async function testStep(request: StepTestRequest): Promise<StepTestResult> {
  const { authoringSessionId, stepId } = request;
  const session = authoringSessionService.getById(authoringSessionId);
  const row = requireStepRow(getDb(), authoringSessionId, stepId);
  const step = row.physicalStepSnapshotJson;
  if (!step) throw new ServiceError('NOT_FOUND', 'step has no physical snapshot');
  const args = argumentsOfTest(session, step, request.sampleInputs);
  const isForReal = request.confirmWrite === true && request.mode !== 'mock' && !isBoundInRun(step);
  // Checked before the session is reopened or a run exists, so a refusal leaves no trace to undo.
  if (isForReal && writes(step)) assertCompleteForReal(step, args);

  authoringSessionService.reopenForTesting(authoringSessionId);
  const { runId, revisionAtStart } = beginTest(session, stepId);
  const test = { ...args, request, session, row, step, runId };
  // The run is listed as live for as long as the trial and its recording last. The finally block
  // takes it off even if either throws.
  liveTests.add(runId);
  try {
    return await record(test, revisionAtStart, await runTrial(test));
  } finally {
    liveTests.delete(runId);
  }
}

/**
 * The run must exist first, because markTesting stores its id. If the step can't be marked, the
 * new run is closed before the error goes on, so that it isn't left open.
 */
function beginTest({ id, workspaceId }: AuthoringSession, stepId: string) {
  const runId = openTestRun(workspaceId, id, stepId);
  try {
    return { runId, ...stepStateService.markTesting(id, stepId, runId) };
  } catch (error) {
    closeTestRun(runId, { error: 'concurrent test rejected' });
    throw error;
  }
}
