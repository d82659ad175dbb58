import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { service } from './service.ts';

/** A step of a compiled plan, as far as the names of its tools go. */
export interface PlannedStep {
  id: string;
  toolName?: string | undefined;
  allowedToolNames?: readonly string[] | undefined;
}

/** Follows the calls of one run, in their order, and says which step each of them served. */
export interface RunCorrelator {
  correlate(call: { toolName: string; callId?: string | undefined }): {
    /** Only `confident` and `repeat` name a step. */
    status: 'confident' | 'repeat' | 'ambiguous' | 'scaffolding' | 'unmatched';
    stepId?: string;
  };
}

export interface PlanDeviation {
  kind: string;
  tool?: string;
}

/** Compares what an agent does with its compiled plan. */
export interface PlanConformance {
  createRunCorrelator(steps: readonly PlannedStep[]): RunCorrelator;
  /** In their order, each under the name of the tool that really ran. */
  collectRunCalls(events: readonly AgentEvent[]): { tool: string; callId?: string }[];
  checkConformance(run: {
    steps: readonly PlannedStep[];
    events: readonly AgentEvent[];
    sideEffectOf: (toolName: string) => SideEffectType | undefined;
  }): { deviations: readonly PlanDeviation[] };
  /** Whether a step with this verdict on its output has broken its contract. */
  isInvalidOutput(validation: string): boolean;
}

export const planConformance = service<PlanConformance>('the comparison with the plan');
