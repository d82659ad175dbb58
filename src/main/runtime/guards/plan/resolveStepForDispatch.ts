import type { CompiledTurnStep } from '#main/contracts/agents.ts';
import { planConformance } from '#main/contracts/planConformance.ts';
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
  proposedCallId: callId,
}: {
  steps: readonly CompiledTurnStep[];
  /** Without the proposed call. */
  priorEvents: readonly AgentEvent[];
  proposedTool: string;
  proposedCallId?: string;
}): DispatchStep | undefined {
  if (steps.length === 0) return undefined;
  try {
    const correlator = planConformance.createRunCorrelator(
      steps.map(({ id, toolName }) => ({ id, toolName })),
    );
    for (const { tool: toolName, callId: earlier } of planConformance.collectRunCalls(priorEvents)) {
      correlator.correlate({ toolName, callId: earlier });
    }
    const { status: correlation, stepId } = correlator.correlate({ toolName: proposedTool, callId });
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
