import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { requiredText } from '../support/parseInput.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { currentPlan, isOpen } from './currentPlan.ts';
import { markStep } from './updatePlan.ts';

export const completeStep = defineTool({
  ...bookkeepingTool,
  name: 'complete_step',
  description: 'Close the step of your plan that you work on, once its result exists.',
  input: z.object({ summary: requiredText.describe('The result, in one or two sentences') }),
  run({ summary }, context) {
    const { stepId, compiledSteps } = context.task;
    emitTraced(context, {
      type: 'step_signal',
      signal: 'complete_step',
      payload: { summary },
      ...(stepId && { stepId }),
    });
    // The steps of a compiled workflow have approvals and checks of their own, which watch update_plan.
    if (compiledSteps?.length)
      return { acknowledged: true, note: 'Mark the step of the plan with update_plan.' };
    const plan = currentPlan(context) ?? [];
    const active = plan.findIndex(({ status }) => status === 'active');
    const index = active === -1 ? plan.findIndex(isOpen) : active;
    return index === -1 ? { acknowledged: true } : markStep(context, index, 'done');
  },
});
