import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { stepText } from '../runs/coerceStep.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';

export const createPlan = defineTool({
  ...bookkeepingTool,
  name: 'create_plan',
  description:
    'Lay out work of several steps, for the owner to follow. A new plan replaces the old one. Mark each step with update_plan.',
  input: z.object({ steps: z.array(stepText).describe('A few words each') }),
  run(input, context) {
    const steps = input.steps.filter(Boolean);
    if (steps.length === 0) return { error: 'steps must list at least one step' };
    emitTraced(context, { type: 'plan', items: steps.map((text) => ({ text, status: 'pending' })) });
    return {
      success: true,
      steps: steps.map((text, index) => ({ index, text })),
      note: 'Mark a step with update_plan(index, status). The first step has the index 0.',
    };
  },
});
