import { askUserTool } from '#main/engine/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';

/** Whether the turn can put a question to the owner. */
export const isOwnerThere = ({ task }: ToolExecutionContext): boolean =>
  task.sessionId !== undefined && !task.unattended;

/** What the owner agrees to: what it does, when, and who gets something. */
export function wordsForOwner(
  { objective, title, operations }: SemanticPlan,
  { cadence }: AuthoringRequirements,
  notes = '',
): string {
  const steps = operations.map(({ type, title: step, toolArgs }, at) => {
    const recipient = type === 'send_message' && textOf(toolArgs?.to);
    return `${at + 1}. ${step.trim() || type}${recipient ? ` (to ${recipient})` : ''}`;
  });
  const when = cadence.kind === 'schedule' && (cadence.humanLabel ?? '').trim();
  return [
    objective.trim() || title,
    steps.join('\n'),
    when && `Runs by itself: ${when}.`,
    notes,
    'Shall I set it up like this?',
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Puts the draft to the owner as it is stored, so that no model retells it. */
export async function confirmsDraft(question: string, context: ToolExecutionContext): Promise<boolean> {
  const answer = await askUserTool.execute({ question, panelType: 'confirmation' }, context);
  return isRecord(answer) && answer.confirmed === true && !context.signal?.aborted;
}
