import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { trimmedText } from '../support/inputText.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { currentPlan, isOpen } from './currentPlan.ts';
import { markStep } from './updatePlan.ts';

export const completeStep: ToolDefinition = {
  ...bookkeepingTool,
  name: 'complete_step',
  description:
    'Close the step that you work on, with what came out of it. Its result must exist: call this after the work, not before.',
  inputSchema: {
    type: 'object',
    properties: {
      summary: { type: 'string', description: 'The result of the step in one or two sentences' },
    },
    required: ['summary'],
  },
  async execute(input, context) {
    const summary = trimmedText(input.summary);
    if (!summary) return { error: 'summary is required' };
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
};
