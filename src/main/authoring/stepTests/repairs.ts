import { setTimeout as sleep } from 'node:timers/promises';
import { bareMcpToolName, mcpBridge } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { classifyError } from '#main/models/index.ts';
import { ESCALATE, repairEngine, updateRepairOutcome } from '#main/oversight/index.ts';
import { editDistance, toolRegistry } from '#main/tools/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { StepPatch } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { RepairEvent, RepairOutcome } from '#shared/schemas/repairEvent.ts';
import type { FailureDiagnostic } from '#shared/schemas/stepTest.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { buildToolMenu } from './alternatives.ts';
import { isNotRegistered, resolveStepTool, sideEffectOf, type DispatchOutcome } from './dispatchStepTool.ts';
import { assistedPromptFor, classifyTestStepFailure, deriveContractFromToolDef } from './failures.ts';
import { own } from './inputs.ts';
import { lastPassedTest } from './testArguments.ts';

const log = createLogger('step-repairs');

const MAY_HAVE_HAPPENED =
  'This step may have been done all the same. Look in the service before you run it for real again.';

interface TestUnderRepair {
  session: AuthoringSession;
  step: PhysicalStep;
  runId: string;
}

/** An event that is `escalated` waits for the owner. */
export function mapToAuthoringEventType({ outcome }: RepairEvent) {
  if (outcome === undefined || outcome === 'escalated') return 'repair_proposed';
  return outcome === 'fixed' ? 'repair_applied' : 'repair_failed';
}

function forwardRepairEvent(authoringSessionId: string, event: RepairEvent): void {
  const { stepId, eventId: repairEventId, runId: testRunId, failureClass, userPrompt, mode, outcome } = event;
  const about = { stepId, repairEventId, testRunId };
  try {
    const type = mapToAuthoringEventType(event);
    if (type === 'repair_proposed') {
      const proposedPatch = event.patchedStep ?? null;
      recordAndPublish(authoringSessionId, type, { ...about, failureClass, proposedPatch, userPrompt });
    } else if (type === 'repair_applied') {
      recordAndPublish(authoringSessionId, type, { ...about, outcome: 'fixed' });
    } else recordAndPublish(authoringSessionId, type, { ...about, reason: event.failureReason });
  } catch (err) {
    log.warn(
      { err, authoringSessionId, repairEventId, mode, outcome },
      'forwardRepairEvent emit failed (non-fatal)',
    );
  }
}

export function settleRepair(
  authoringSessionId: string,
  repairEventId: string,
  outcome: RepairOutcome,
): void {
  try {
    const event = updateRepairOutcome(repairEventId, outcome);
    if (event) forwardRepairEvent(authoringSessionId, event);
  } catch (err) {
    const procedure = outcome === 'aborted' ? 'rejectRepair' : 'applyRepair';
    log.warn({ err, repairEventId }, `${procedure}: outcome update failed (non-fatal)`);
  }
}

function attemptAt(
  { step, runId }: TestUnderRepair,
  diagnostic: FailureDiagnostic,
  earlier: readonly RepairEvent[],
) {
  const toolName = resolveStepTool(step) ?? '';
  const toolContract =
    mcpBridge.getMcpToolContract(toolName) ?? deriveContractFromToolDef(toolRegistry.get(toolName));
  const failure = { errorMessage: diagnostic.originalMessage, toolName: step.toolName, toolContract };
  const classification = {
    ...repairEngine.classify(failure),
    ...repairEngine.classify({ ...failure, failureClassHint: diagnostic.class }),
  };
  const { failureClass, matchedFailureMode: failureMode } = classification;
  const selection = repairEngine.selectStrategy({
    failureClass,
    toolContract,
    failureMode,
    priorAttempts: earlier,
  });
  return { runId, stepId: step.id, attemptNumber: earlier.length + 1, classification, failure, selection };
}

/** Calls again while a failure is likely to pass. Only a read: "Run for real" allows one call. */
export async function dispatchWithRetries(
  test: TestUnderRepair,
  dispatch: () => Promise<DispatchOutcome>,
  signal: AbortSignal | undefined,
): Promise<{ outcome: DispatchOutcome; retries: RepairEvent[] }> {
  const { step, session } = test;
  const retries: RepairEvent[] = [];
  let outcome = await dispatch();
  while (outcome.kind === 'failed' && sideEffectOf(step.toolName, step.connectionId) === 'read') {
    const diagnostic = classifyTestStepFailure(outcome.error, step);
    const mayPass =
      diagnostic?.class === 'runtime_rate_limit'
        ? retries.length === 0
        : diagnostic?.class === 'runtime_external' && classifyError(outcome.error, 'tool').retryable;
    if (!diagnostic || !mayPass || signal?.aborted) break;
    const attempt = attemptAt(test, diagnostic, retries);
    const { strategy, maxAttempts, backoffMs = 0 } = attempt.selection;
    if (!strategy.startsWith('retry') || retries.length >= maxAttempts) break;
    const retry = async (): Promise<{ outcome: RepairOutcome }> => {
      await sleep(backoffMs, undefined, signal && { signal });
      outcome = await dispatch();
      return { outcome: outcome.kind === 'ok' ? 'fixed' : 'still_failing' };
    };
    const strategies = { runRetry: retry, runRetryWithBackoff: retry };
    const event = await repairEngine.execute(attempt, { strategies, persist: true });
    retries.push(event);
    forwardRepairEvent(session.id, event);
  }
  return { outcome, retries };
}

/** The one name that is a slip of the pen away from the wanted one, or that holds it. */
function closestTo(wanted: string, names: readonly string[]): string | undefined {
  const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '');
  const partsOf = (name: string) => name.toLowerCase().split(/[_.-]/);
  const distances = names.map((name) => editDistance(plain(name), plain(wanted)));
  const least = Math.min(Math.floor(plain(wanted).length / 4), ...distances);
  const near = names.filter((_, at) => distances[at] === least);
  const holding = names.filter((name) => partsOf(wanted).every((part) => partsOf(name).includes(part)));
  return [near, holding].find((found) => found.length === 1)?.[0];
}

function patchForMissingInput({ session, step }: TestUnderRepair, field: string): StepPatch | undefined {
  const { staticInputs = {}, inputSources = [] } = step;
  const others = (names: string[]) => names.filter((name) => name !== field);
  const misnamed = closestTo(field, others(Object.keys(staticInputs)));
  if (misnamed) return { staticInputs: { [field]: staticInputs[misnamed] } };
  const miswired = closestTo(field, others(inputSources.map(({ toField }) => toField)));
  if (miswired) {
    return {
      inputSources: inputSources.map((wire) =>
        wire.toField === miswired ? { ...wire, toField: field } : wire,
      ),
    };
  }
  const runInput = closestTo(field, session.requirements?.inputs.map(({ name }) => name) ?? []);
  if (runInput) return { staticInputs: { [field]: `{{ inputs.${runInput} }}` } };

  const steps = stepStateService.listPhysicalSteps(session.id);
  const before = steps.slice(
    0,
    steps.findIndex(({ id }) => id === step.id),
  );
  const producer = before.findLast(({ id }) => {
    const test = lastPassedTest(session.id, id);
    return test?.isLive && own(test.output, field) !== undefined;
  });
  const kept = inputSources.filter(({ toField }) => toField !== field);
  return (
    producer && { inputSources: [...kept, { fromStepId: producer.id, fromField: field, toField: field }] }
  );
}

function patchForUnknownTool({ toolName, connectionId }: PhysicalStep): StepPatch | undefined {
  if (!toolName) return undefined;
  const bare = (name: string, owner?: string) => (owner ? bareMcpToolName(name, owner) : name);
  const menu = buildToolMenu(Infinity).filter((tool) => !connectionId || tool.connectionId === connectionId);
  const names = menu.map((tool) => bare(tool.name, tool.connectionId));
  const meant = menu[names.indexOf(closestTo(bare(toolName, connectionId), names) ?? '')];
  return meant && { toolName: meant.name, connectionId: meant.connectionId };
}

/** Puts a failed test to the owner, with a change of the step where one suggests itself. Never throws. */
export async function proposeRepair(
  test: TestUnderRepair,
  diagnostic: FailureDiagnostic,
  { retries, didWrite }: { retries: readonly RepairEvent[]; didWrite: boolean },
): Promise<void> {
  const { session, step } = test;
  const { field, originalMessage } = diagnostic;
  try {
    const attempt = attemptAt(test, diagnostic, retries);
    // Whatever could be tried without asking has been tried.
    const selection = attempt.selection.mode === 'auto' ? ESCALATE : attempt.selection;
    let patch = field ? patchForMissingInput(test, field) : undefined;
    if (isNotRegistered(originalMessage)) patch = patchForUnknownTool(step);
    const userPrompt =
      didWrite && diagnostic.class === 'runtime_external'
        ? MAY_HAVE_HAPPENED
        : (selection.userPrompt ??
          assistedPromptFor(selection.strategy, step.toolName, attempt.classification.failureClass) ??
          originalMessage);
    const ask = async () => ({
      outcome: 'escalated' as const,
      userPrompt,
      ...(patch && { patchedStepJson: patch }),
    });
    const strategies = { runReauth: ask, runAdjustParams: ask, runReplanStep: ask, runEscalate: ask };
    const event = await repairEngine.execute({ ...attempt, selection }, { strategies, persist: true });
    forwardRepairEvent(session.id, event);
  } catch (err) {
    log.warn({ err, stepId: step.id }, 'no repair could be proposed (non-fatal)');
  }
}
