/*
 * Derives a short verdict for each step of a physical plan: its binding status and its tools
 * without duplicates, the step's own tool first. A missing plan gives an empty list.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

type BindingStatus = 'tool_bound' | 'judgment_bound' | 'unbound';

export interface StepVerdict extends Pick<PhysicalStep, 'stepType'> {
  stepId: string;
  bindingStatus: BindingStatus;
  boundTools: string[];
  goal?: string;
  actionType?: PhysicalStep['actionType'];
}

/**
 * A `tool_call` needs its own `toolName`, and allowed tools alone leave it unbound. For other step
 * types either one is enough.
 */
function deriveStepBinding({ stepType, toolName, allowedTools = [] }: PhysicalStep): BindingStatus {
  if (stepType === 'tool_call') return toolName ? 'tool_bound' : 'unbound';
  return toolName || allowedTools.length > 0 ? 'judgment_bound' : 'unbound';
}

/** Whether and how each step of a compiled plan is bound to tools. */
export const deriveStepVerdicts = (plan: { steps: readonly PhysicalStep[] } | undefined): StepVerdict[] =>
  (plan?.steps ?? []).map((step) => ({
    stepId: step.id,
    stepType: step.stepType,
    bindingStatus: deriveStepBinding(step),
    boundTools: [...new Set([...(step.toolName ? [step.toolName] : []), ...(step.allowedTools ?? [])])],
    ...(step.goal && { goal: step.goal }),
    ...(step.actionType && { actionType: step.actionType }),
  }));
