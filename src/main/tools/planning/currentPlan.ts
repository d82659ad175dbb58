/*
 * Rebuilds the plan on demand: it starts from the compiled steps, if there are some, and replays
 * the turn's trace over them. Each call makes new step objects, so changing them alters neither
 * task nor trace.
 */
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

export interface PlanStepState {
  text: string;
  status: string;
}

/** The steps that the turn works on, as its events tell. Undefined before there is a plan. */
export function currentPlan({ task, trace }: ToolExecutionContext): PlanStepState[] | undefined {
  const { compiledSteps = [], compiledPlanProgress } = task;
  // While compiled progress is tracked, plan events cannot replace the compiled steps; updates
  // still move them on.
  const isFixed = compiledSteps.length > 0 && Boolean(compiledPlanProgress);
  let plan: PlanStepState[] | undefined =
    compiledSteps.length > 0
      ? compiledSteps.map(({ id, title }) => ({ text: title || id, status: 'pending' }))
      : undefined;
  for (const event of trace) {
    if (event.type === 'plan' && !isFixed) {
      plan = event.items.map(({ text, status = 'pending' }) => ({ text, status }));
    } else if (event.type === 'plan_update') {
      // An update before there is a plan, or with an index outside it, is passed over.
      const step = plan?.[event.index];
      if (step) step.status = event.status;
    }
  }
  return plan;
}

export const isOpen = ({ status }: PlanStepState): boolean => status !== 'done' && status !== 'skip';
