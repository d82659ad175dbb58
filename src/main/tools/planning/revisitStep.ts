import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { trimmedText } from '../support/inputText.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';
import { markStep } from './updatePlan.ts';

export const revisitStep: ToolDefinition = {
  ...bookkeepingTool,
  name: 'revisit_step',
  description:
    'Go back to an earlier step of your plan whose result turned out wrong or incomplete. The step is open again afterwards.',
  inputSchema: {
    type: 'object',
    properties: {
      index: { type: 'integer', minimum: 0, description: 'The step, counted from 0' },
      reason: { type: 'string', description: 'What is wrong with its result' },
    },
    required: ['index', 'reason'],
  },
  async execute(input, context) {
    const reason = trimmedText(input.reason);
    if (!reason) return { error: 'reason is required' };
    const index = Number(input.index);
    const result = markStep(context, index, 'active');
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
};
