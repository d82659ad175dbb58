import type { ToolDefinition, ToolExecutionContext } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { currentPlan, isOpen } from './currentPlan.ts';

const STATUSES = ['pending', 'active', 'done', 'skip'];

export const updatePlan: ToolDefinition = {
  ...bookkeepingTool,
  name: 'update_plan',
  description:
    'Mark a step of your plan. Steps are counted from 0: the first one has the index 0, although plan lists shown to you number it 1. Mark a step "done" only when its work is finished, and "skip" when it is not needed.',
  inputSchema: {
    type: 'object',
    properties: {
      index: { type: 'integer', minimum: 0, description: 'The step, counted from 0' },
      status: { type: 'string', enum: STATUSES },
    },
    required: ['index', 'status'],
  },
  async execute(input, context) {
    const status = String(input.status);
    if (!STATUSES.includes(status)) return { error: `status must be one of: ${STATUSES.join(', ')}` };
    return markStep(context, Number(input.index), status);
  },
};

/** Marks a step and answers what is left; the model goes on from there. */
export function markStep(context: ToolExecutionContext, index: number, status: string) {
  const plan = currentPlan(context);
  if (!plan) return { error: 'There is no plan yet. Set one up with create_plan.' };
  const step = plan[index];
  if (!step) {
    return { error: `The plan has the steps 0 to ${plan.length - 1}. There is no step ${index}.` };
  }
  emitTraced(context, { type: 'plan_update', index, status });
  const next = plan.findIndex((other, position) => position !== index && isOpen(other));
  return {
    success: true,
    step: step.text,
    status,
    ...(next === -1 ? { allStepsMarked: true } : { next: { index: next, text: plan[next]?.text } }),
  };
}
