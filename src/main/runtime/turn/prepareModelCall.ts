import { checkPromptInjection } from '#main/lib/index.ts';
import { PLAN_SENTINEL } from '../limits.ts';
import { cleanAnswerText } from './answerText.ts';
import type { OpenTurn } from './openTurn.ts';
import { runHooks } from './runHooks.ts';
import type { Turn } from './turn.ts';

const MARKS: Record<string, string> = { done: '[done]', skip: '[skip]' };

/** Brings the conversation up to date before the model reads it. */
export async function prepareMessages(turn: OpenTurn): Promise<void> {
  joinMessages(turn);
  const { length } = turn.messages;
  await runHooks(turn, 'beforeModelCall', (hooks) => hooks.beforeModelCall?.(turn));
  const isShortened = turn.messages.length < length;
  if (isShortened || turn.planStatusChanged) restatePlan(turn, { afterCompression: isShortened });

  const notices = turn.notices.splice(0).map((content) => ({ role: 'user' as const, content }));
  turn.messages = [...turn.messages, ...notices];
}

/** Tells the model where its plan stands, in place of what it was told before. */
function restatePlan(turn: Turn, { afterCompression = false } = {}): void {
  turn.planStatusChanged = false;
  const body = turn.compiledPlan?.statusLines().join('\n') ?? ownPlanStatus(turn);
  if (!body) return;
  const opening = afterCompression ? ' Plan status after context compression:\n' : ' ';
  const content = PLAN_SENTINEL + opening + body;
  turn.messages = [
    ...turn.messages.filter(
      (message) => message.role !== 'user' || !message.content.startsWith(PLAN_SENTINEL),
    ),
    { role: 'user', content },
  ];
}

function ownPlanStatus({ plan = [] }: Turn): string {
  if (plan.length === 0) return '';
  return [
    'Current plan status after context compression:',
    ...plan.map(({ text, status }, index) => `${index + 1}. ${MARKS[status ?? ''] ?? '[pending]'} ${text}`),
    'Continue from the next pending step.',
  ].join('\n');
}

/** What the owner has said since the last model call becomes part of this turn. */
export function joinMessages(turn: OpenTurn): boolean {
  const texts = turn.takeMessages();
  if (texts.length === 0) return false;
  const answered = cleanAnswerText(turn.segment);
  if (answered) turn.answers.push(answered);
  turn.flushSegment();
  const type = turn.task.type === 'chat' ? 'user_steer_message' : 'steer_injected';
  for (const content of texts) {
    turn.messages = [...turn.messages, { role: 'user', content }];
    turn.report({ type, content });
    reinforce(turn, content);
  }
  return true;
}

/** Reminds the model of its rules, once, when a message of a chat tries to talk it out of them. */
export function reinforce(turn: OpenTurn, message: string): void {
  if (turn.task.type !== 'chat') return;
  const check = checkPromptInjection(message);
  if (check.blocked || !check.reinforcement || turn.systemPrompt.includes(check.reinforcement)) return;
  turn.systemPrompt += `\n\n${check.reinforcement}`;
}
