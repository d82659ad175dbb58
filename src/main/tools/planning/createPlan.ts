import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { coerceStep } from '../runs/coerceStep.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';

export const createPlan: ToolDefinition = {
  ...bookkeepingTool,
  name: 'create_plan',
  description:
    'Set up your plan for work of several steps; the owner sees it and follows your progress on it. A new plan takes the place of the old one. Afterwards mark each step with update_plan.',
  inputSchema: {
    type: 'object',
    properties: {
      steps: {
        type: 'array',
        items: { type: 'string' },
        description: 'The steps in their order, each a few words',
      },
    },
    required: ['steps'],
  },
  async execute(input, context) {
    const steps = Array.isArray(input.steps) ? input.steps.map(coerceStep).filter(Boolean) : [];
    if (steps.length === 0) return { error: 'steps must list at least one step' };
    emitTraced(context, { type: 'plan', items: steps.map((text) => ({ text, status: 'pending' })) });
    return {
      success: true,
      steps: steps.map((text, index) => ({ index, text })),
      note: 'Mark a step with update_plan(index, status). The first step has the index 0.',
    };
  },
};
