import { z } from 'zod';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { ownLimits } from '../permissions/agentLimits.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { requestReview } from '../runs/requestReview.ts';
import { stepText } from '../runs/coerceStep.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';

export const createPlan = defineTool({
  ...bookkeepingTool,
  name: 'create_plan',
  description:
    'Lay out work of several steps, for the owner to follow. A new plan replaces the old one. Mark each step with update_plan.',
  input: z.object({ steps: z.array(stepText).describe('A few words each') }),
  async run(input, context) {
    const steps = input.steps.filter(Boolean);
    if (steps.length === 0) return { error: 'steps must list at least one step' };
    emitTraced(context, { type: 'plan', items: steps.map((text) => ({ text, status: 'pending' })) });
    const refusal = await refusedByOwner(steps, context);
    if (refusal) return refusal;
    return {
      success: true,
      steps: steps.map((text, index) => ({ index, text })),
      note: 'Mark a step with update_plan(index, status). The first step has the index 0.',
    };
  },
});

const GO_ON = 'Go on';

/** Some agents may only work by a plan that the owner has seen. Without anybody there, what they do waits instead. */
async function refusedByOwner(steps: readonly string[], context: ToolExecutionContext) {
  const { task } = context;
  if (task.unattended || ownLimits(task).planApproval !== 'require_approval') return undefined;
  const review = {
    question: 'Shall I work by this plan?',
    context: steps.map((text, index) => `${index + 1}. ${text}`).join('\n'),
    options: [GO_ON, 'Not like this'],
  };
  const said = await requestReview.execute(review, context);
  const answer = isRecord(said) ? textOf(said.answer) : undefined;
  if (answer === GO_ON) return undefined;
  return {
    approved: false,
    ownerSaid: answer ?? 'No answer',
    note: 'Do none of it yet. Change the plan as the owner wants it, and show it again with create_plan.',
  };
}
