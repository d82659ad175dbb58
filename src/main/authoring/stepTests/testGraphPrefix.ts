import { createLogger } from '#main/log/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { ValidationMode } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticDiagnostic, StepTestResult } from '#shared/schemas/stepTest.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { sideEffectOf } from './dispatchStepTool.ts';
import { resolveInputSources, type Args } from './inputs.ts';
import { testStep } from './testStep.ts';

const log = createLogger('graph-prefix-test');

interface Stop {
  failedAt?: string;
  errorMessage?: string | undefined;
  semanticDiagnostic?: SemanticDiagnostic | undefined;
}

export interface GraphPrefixResult extends Stop {
  status: 'completed' | 'failed' | 'aborted';
  stepsRun: { stepId: string; status: StepTestResult['status']; validationMode: ValidationMode }[];
}

/** The step and all that it depends on, each after those that it needs. */
function getUpstreamSteps(steps: readonly PhysicalStep[], throughStepId: string): PhysicalStep[] {
  const left = new Map(steps.map((step) => [step.id, step]));
  const visit = (id: string): PhysicalStep[] => {
    const step = left.get(id);
    if (!step) return [];
    left.delete(id);
    const needed = [
      ...(step.inputSources ?? []).map(({ fromStepId }) => fromStepId),
      ...(step.dependsOn ?? []),
    ];
    return [...needed.flatMap(visit), step];
  };
  return visit(throughStepId);
}

/** Tests a step with what the steps before it really produce. Only reads are run; the rest is mocked. */
export async function testGraphPrefix(request: {
  authoringSessionId: string;
  throughStepId: string;
  mode?: string | undefined;
  sampleInputs?: Args | undefined;
}): Promise<GraphPrefixResult> {
  const { authoringSessionId, throughStepId } = request;
  const { id: sessionId } = authoringSessionService.getById(authoringSessionId);
  const draft = stepStateService.listPhysicalSteps(sessionId);
  const steps = getUpstreamSteps(draft, throughStepId);
  const stepsRun: GraphPrefixResult['stepsRun'] = [];
  if (steps.length === 0) {
    const errorMessage =
      draft.length === 0
        ? 'No compiled physical plan for this session. Run propose_semantic_plan first.'
        : `Step '${throughStepId}' not found in the compiled physical plan.`;
    return { status: 'aborted', stepsRun, errorMessage };
  }

  const about = { sessionId, throughStepId };
  const end = (stop?: Stop): GraphPrefixResult => {
    const completedSteps = stepsRun.map(({ stepId }) => stepId);
    recordAndPublish(sessionId, 'graph_prefix_complete', { ...about, completedSteps, ...stop });
    return { status: stop ? 'failed' : 'completed', stepsRun, ...stop };
  };
  recordAndPublish(sessionId, 'graph_prefix_started', { ...about, stepIds: steps.map(({ id }) => id) });

  const validationMode = request.mode === 'fixture' ? 'fixture_validated' : 'sandbox_validated';
  const outputs = new Map<string, unknown>();
  for (const step of steps) {
    const stepId = step.id;
    log.info({ sessionId, stepId, validationMode }, 'testGraphPrefix: dispatching step');
    try {
      const { status, output, errorMessage, semanticDiagnostic, invalidatedByEdit } = await testStep({
        authoringSessionId,
        stepId,
        validationMode,
        sampleInputs: { ...resolveInputSources(step, outputs), ...request.sampleInputs },
        mode: sideEffectOf(step.toolName, step.connectionId) === 'read' ? 'real' : 'mock',
      });
      stepsRun.push({ stepId, status, validationMode });
      if (invalidatedByEdit) {
        return end({ failedAt: stepId, errorMessage: 'The draft changed during the test. Test it again.' });
      }
      if (status === 'failed') {
        log.warn({ sessionId, stepId }, 'testGraphPrefix: step failed — aborting prefix run');
        return end({ failedAt: stepId, errorMessage, semanticDiagnostic });
      }
      outputs.set(stepId, output);
    } catch (err) {
      log.error({ err, sessionId, stepId }, 'testGraphPrefix: unexpected error');
      return end({ failedAt: stepId, errorMessage: messageOf(err) });
    }
  }
  log.info({ sessionId, steps: steps.length }, 'testGraphPrefix: completed');
  return end();
}
