/*
 * Marks a step of the plan and names the next open one. No plan is stored here: a mark is an event
 * in the trace, and later calls see it when currentPlan replays them.
 */
import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { number, oneOf } from '../support/parseInput.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { currentPlan, isOpen } from './currentPlan.ts';

export const updatePlan = defineTool({
  ...bookkeepingTool,
  name: 'update_plan',
  description:
    'Mark a step of your plan: "done" only when its work is finished, "skip" when it is not needed.',
  input: z.object({
    index: number.describe('The first step is 0'),
    status: oneOf(['pending', 'active', 'done', 'skip']),
  }),
  run: ({ index, status }, context) => markStep(context, index, status),
});

/** Marks a step and answers what is left; the model goes on from there. */
export function markStep(context: ToolExecutionContext, index: number, status: string) {
  const plan = currentPlan(context);
  if (!plan) return { error: 'There is no plan yet. Set one up with create_plan.' };
  // A negative or fractional index finds nothing either.
  const step = plan[index];
  if (!step) {
    return { error: `The plan has the steps 0 to ${plan.length - 1}. There is no step ${index}.` };
  }
  emitTraced(context, { type: 'plan_update', index, status });
  // The plan was read before the event, so this step still has its old status and must be left out
  // by position. The search starts at 0: after step 2 is marked, an open step 1 comes before step
  // 3.
  const next = plan.findIndex((other, position) => position !== index && isOpen(other));
  return {
    success: true,
    step: step.text,
    status,
    ...(next === -1 ? { allStepsMarked: true } : { next: { index: next, text: plan[next]?.text } }),
  };
}
