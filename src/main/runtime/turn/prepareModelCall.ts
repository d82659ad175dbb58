import type { LLMTool } from '#main/models/index.ts';
import { checkPromptInjection } from '#main/lib/index.ts';
import { cleanAnswerText } from './answerText.ts';
import type { OpenTurn } from './openTurn.ts';
import { restatePlan } from './planStatus.ts';
import { turnHooks } from './plugins.ts';
import { runHooks } from './runHooks.ts';
import { toolDenier } from './tools/toolAccess.ts';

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

export function offeredTools(turn: OpenTurn): LLMTool[] {
  const { task } = turn;
  if (task.mode === 'chat' || task.emailScope || task.channelContext) return [];
  const denialOf = toolDenier(task);
  const allowed = turn.tools.filter(({ name }) => !turn.disabledTools.has(name) && !denialOf(name));
  return turnHooks.reduce((tools, hooks) => hooks.offerTools?.(turn, tools) ?? tools, allowed);
}
