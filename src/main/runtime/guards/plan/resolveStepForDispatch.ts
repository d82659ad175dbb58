/*
 * Works out which step a proposed call would serve. It replays the earlier calls through a
 * RunCorrelator, then correlates the proposed one and looks up the step it is given. An uncertain
 * correlation, an unknown step and an error all answer undefined.
 */
import type { CompiledTurnStep } from '#main/contracts/agents.ts';
import { collectRunCalls, RunCorrelator } from '#main/oversight/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

export interface DispatchStep {
  stepId: string;
  approvalRequired: boolean;
  riskLevel?: string;
  outputKey?: string;
  correlation: 'confident' | 'repeat';
}

/** The step of the compiled plan that a call is about to serve. Undefined unless the names of tools settle it. */
export function resolveStepForDispatch({
  steps,
  priorEvents,
  proposedTool,
}: {
  steps: readonly CompiledTurnStep[];
  /** Without the proposed call. */
  priorEvents: readonly AgentEvent[];
  proposedTool: string;
}): DispatchStep | undefined {
  if (steps.length === 0) return undefined;
  try {
    // Allowed tools are not passed on, so a tool named only there settles no step.
    const correlator = new RunCorrelator(steps.map(({ id, toolName }) => ({ id, toolName })));
    // The replay must come first: after an earlier 'search', a second one is a 'repeat' of its
    // step.
    for (const { tool } of collectRunCalls(priorEvents)) correlator.correlate({ toolName: tool });
    const { status: correlation, stepId } = correlator.correlate({ toolName: proposedTool });
    const step = steps.find(({ id }) => id === stepId);
    if (!step || (correlation !== 'confident' && correlation !== 'repeat')) return undefined;
    const { id, riskLevel, outputKey, approvalRequired } = step;
    return {
      stepId: id,
      approvalRequired: approvalRequired === true,
      ...(riskLevel && { riskLevel }),
      ...(outputKey && { outputKey }),
      correlation,
    };
  } catch {
    return undefined;
  }
}
