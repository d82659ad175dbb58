/*
 * Opens a plan step again by marking it active through markStep, then traces a signal that carries
 * the reason. Only the plan_update from markStep changes the plan; the signal does not.
 */
import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { number, requiredText } from '../support/parseInput.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { markStep } from './updatePlan.ts';

export const revisitStep = defineTool({
  ...bookkeepingTool,
  name: 'revisit_step',
  description: 'Open an earlier step of your plan again, whose result turned out wrong or incomplete.',
  input: z.object({
    index: number.describe('The first step is 0'),
    reason: requiredText.describe('What is wrong with its result'),
  }),
  run({ index, reason }, context) {
    const result = markStep(context, index, 'active');
    // A refused index ends here, so that no signal tells of a step that was not opened.
    if ('error' in result) return result;
    const { stepId } = context.task;
    emitTraced(context, {
      type: 'step_signal',
      signal: 'revisit_step',
      payload: { index, reason },
      ...(stepId && { stepId }),
    });
    return result;
  },
});
