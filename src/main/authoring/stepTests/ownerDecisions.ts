/*
 * Carries out the owner's choices about a step: testing it, skipping it, accepting or rejecting a
 * repair, or taking an alternative. Changes to the step go through stepStateService, most of them
 * guarded by the revision the caller expects. Both repair functions begin with requireRepair,
 * which ties the repair to the step and session in the request. The paths that run a test end in
 * testStep with judgeOutput on, while applyAlternative revises the step and leaves testing to a
 * later call.
 */
import { getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { findRepairEvent } from '#main/oversight/index.ts';
import { StepPatchSchema } from '#shared/schemas/authoringStepState.ts';
import { assertRevision, readSessionHead } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { requireSnapshot } from './alternatives.ts';
import { notRegistered, resolveStepTool, sideEffectOf } from './dispatchStepTool.ts';
import type { Args } from './inputs.ts';
import { mapToAuthoringEventType, settleRepair } from './repairs.ts';
import { sessionOfTestRun } from './testRecords.ts';
import { testStep, type StepTestRequest } from './testStep.ts';

// What only the owner decides about a step's test. No tool of a model leads here.

interface OfStep {
  authoringSessionId: string;
  stepId: string;
}
type OwnerTest = OfStep & Pick<StepTestRequest, 'sampleInputs' | 'confirmWrite'>;
type Guarded = OfStep & { expectedRevision: number };

/** With `expectedRevision`, "Run for real" holds only for the step as the owner saw it. */
export function testStepForOwner({
  expectedRevision,
  ...request
}: OwnerTest & Pick<StepTestRequest, 'mode'> & { expectedRevision?: number | undefined }) {
  // Comes before testStep, so a revision that fails the assertion stops the request before a test
  // begins. A request without a revision is not checked.
  if (expectedRevision !== undefined) assertRevision(getDb(), request.authoringSessionId, expectedRevision);
  return testStep({ ...request, judgeOutput: true });
}

export function acknowledgeSkip({ authoringSessionId: sessionId, stepId, expectedRevision }: Guarded) {
  const connectionId = stepStateService.find(sessionId, stepId)?.physicalStepSnapshot?.connectionId;
  // Binds the step's own connection, because the state service passes in no more than a tool name.
  const sideEffectClassifier = (toolName: string) => sideEffectOf(toolName, connectionId);
  return stepStateService.recordAcknowledgedSkip({
    sessionId,
    stepId,
    expectedRevision,
    sideEffectClassifier,
  });
}

function requireRepair({ authoringSessionId, stepId }: OfStep, repairEventId: string) {
  const event = findRepairEvent(repairEventId);
  // An unknown event fails here too, since its stepId reads as undefined. The step alone is not
  // enough: the run must also belong to this session.
  if (event?.stepId !== stepId || sessionOfTestRun(event.runId) !== authoringSessionId) {
    throw new ServiceError('NOT_FOUND', 'This repair is no longer offered. Test the step again.');
  }
  return event;
}

/** Changes the step as the repair says, and tests it again. A repair can be accepted once. */
export async function applyRepair(request: OwnerTest & { repairEventId: string }) {
  const { authoringSessionId, stepId, repairEventId } = request;
  const event = requireRepair(request, repairEventId);
  // A repair answers one particular test. Once the step has been tested again, its last run
  // differs and the older repair is refused.
  const isCurrent = stepStateService.find(authoringSessionId, stepId)?.lastTestRunId === event.runId;
  if (!isCurrent || mapToAuthoringEventType(event) !== 'repair_proposed') {
    const message = 'The step has changed since this repair was offered. Test it again.';
    throw new ServiceError('PRECONDITION_FAILED', message);
  }
  // Parsed before anything is written, so a malformed patch throws with the step unchanged. A
  // repair without a patch goes straight to the new test.
  const patch = event.patchedStep && StepPatchSchema.parse(event.patchedStep);
  if (patch) {
    // The request carries no revision, so the current one is read just before the patch.
    const { revision: expectedRevision } = readSessionHead(getDb(), authoringSessionId);
    stepStateService.applyRepairPatch(authoringSessionId, stepId, patch, { expectedRevision });
  }
  // "Run for real" was said of the step's tool, not of one that takes its place.
  const confirmWrite = request.confirmWrite === true && !patch?.toolName;
  // confirmWrite stands after the spread so that it replaces the value in the request. A patch
  // that changes just the inputs keeps the owner's consent.
  const { status, finalState, runId } = await testStep({ ...request, confirmWrite, judgeOutput: true });
  return { repairEventId, retryStatus: status, finalState, runId };
}

export function rejectRepair(request: Guarded & { repairEventId: string }) {
  const { authoringSessionId, stepId, repairEventId } = request;
  requireRepair(request, repairEventId);
  // The step is changed first. If that throws, for example over the revision, the repair is not
  // settled as aborted.
  const { step, cascaded, revision } = stepStateService.rejectRepair(authoringSessionId, stepId, request);
  settleRepair(authoringSessionId, repairEventId, 'aborted');
  return { repairEventId, finalState: step.state, cascaded: cascaded.map((each) => each.stepId), revision };
}

interface ChosenAlternative {
  toolName?: string | undefined;
  connectionId?: string | undefined;
  proposedStaticInputs?: Args | undefined;
}

export function applyAlternative(request: Guarded & { alternative: ChosenAlternative }) {
  const { authoringSessionId, stepId, expectedRevision, alternative } = request;
  const step = requireSnapshot(authoringSessionId, stepId);
  const { toolName = step.toolName, connectionId, proposedStaticInputs = step.staticInputs } = alternative;
  // The order of the spreads matters: a new tool clears the old connection, then a chosen one is
  // put in. Switching tools with connection 'c2' ends with 'c2', without one it ends with
  // undefined.
  const revised = {
    ...step,
    toolName,
    // The connection and the pinned contract were those of the old tool.
    ...(toolName !== step.toolName && { connectionId: undefined, definitionRef: undefined }),
    ...(connectionId && { connectionId }),
    staticInputs: proposedStaticInputs,
  };
  // Skipped when the alternative changes just the inputs, as the tool and its connection then stay
  // the same.
  if ((alternative.toolName || connectionId) && !resolveStepTool(revised)) {
    throw new ServiceError('PRECONDITION_FAILED', `${notRegistered(toolName)}. Choose another approach.`);
  }
  const result = stepStateService.reviseStep(authoringSessionId, revised, {
    expectedRevision,
    proposedBy: 'user_edit',
  });
  return { ...result, mutationSource: 'alternative' as const };
}
