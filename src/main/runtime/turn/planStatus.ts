/*
 * Rebuilds the plan status as one user message and puts it at the end of the conversation.
 */
import { PLAN_SENTINEL } from '../limits.ts';
import type { Turn } from './turn.ts';

const MARKS: Record<string, string> = { done: '[done]', skip: '[skip]' };

/** Tells the model where its plan stands, in place of what it was told before. */
export function restatePlan(turn: Turn, { afterCompression = false } = {}): void {
  turn.planStatusChanged = false;
  // An empty compiled status does not fall back to the agent's own plan; it leaves the messages as
  // they are.
  const body = turn.compiledPlan?.statusLines().join('\n') ?? ownPlanStatus(turn);
  if (!body) return;
  const opening = afterCompression ? ' Plan status after context compression:\n' : ' ';
  const content = PLAN_SENTINEL + opening + body;
  turn.messages = [
    ...turn.messages.filter((message) => message.role !== 'user' || !message.content.includes(PLAN_SENTINEL)),
    { role: 'user', content },
  ];
}

/**
 * A step without a known status counts as pending, so an unmarked second step reads "2. [pending]
 * …".
 */
function ownPlanStatus({ plan = [] }: Turn): string {
  if (plan.length === 0) return '';
  return [
    'Current plan status after context compression:',
    ...plan.map(({ text, status }, index) => `${index + 1}. ${MARKS[status ?? ''] ?? '[pending]'} ${text}`),
    'Continue from the next pending step.',
  ].join('\n');
}
