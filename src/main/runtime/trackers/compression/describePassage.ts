import type { LlmMessage, LlmToolCall } from '#main/models/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { isSaid, isSummary } from './standingMessages.ts';
import { hasFailed } from './toolOutcomes.ts';

const MAX_QUOTED_CHARS = 80;
/** Of a message that stays: here it only says what the rest is about. */
const MAX_STANDING_CHARS = 4000;

/** The calls whose results this message holds, each with its own. */
const answeredCalls = (messages: readonly LlmMessage[], at: number) =>
  (messages[at]?.toolResults ?? []).flatMap(({ result }, index) => {
    const call = messages[at - 1]?.toolCalls?.[index];
    return call ? { call, result } : [];
  });

/**
 * What a summary of these messages is written from. Of calls whose findings stand in an answer that followed, the
 * answer is enough.
 */
export function describePassage(
  messages: readonly LlmMessage[],
  standing: ReadonlySet<LlmMessage>,
  reported: ReadonlySet<LlmMessage>,
): string {
  return messages
    .flatMap((message, at) => {
      const { role, content, toolResults } = message;
      if (standing.has(message)) {
        return isSummary(message) ? [] : `${role}: ${content.slice(0, MAX_STANDING_CHARS)}`;
      }
      if (toolResults?.length) {
        const calls = reported.has(message) ? [] : answeredCalls(messages, at);
        return calls.map(({ call, result }) => `${callLine(call)}\n${result}`);
      }
      return content.trim() && (role === 'assistant' || isSaid(message)) ? `${role}: ${content}` : [];
    })
    .join('\n\n');
}

const isAnswer = ({ role, content, toolCalls }: LlmMessage): boolean =>
  role === 'assistant' && !toolCalls?.length && content.trim() !== '';

/** Without their answers, which a summary holds, questions look as if they were still open. */
export function noteAnswered(messages: readonly LlmMessage[], request: LlmMessage | undefined): string {
  const earlier = request ? messages.slice(0, messages.indexOf(request)) : [];
  const last = earlier
    .slice(0, earlier.findLastIndex(isAnswer) + 1)
    .findLast((message) => isSaid(message) && !isSummary(message));
  return last
    ? `The user's messages up to ${JSON.stringify(last.content.slice(0, MAX_QUOTED_CHARS))} have been answered. Rules in them still hold.`
    : '';
}

/** The results that an answer has followed. */
export function reportedResults(messages: readonly LlmMessage[]): Set<LlmMessage> {
  const reported = new Set<LlmMessage>();
  let hasAnswer = false;
  for (const message of messages.toReversed()) {
    if (isSaid(message)) hasAnswer = false;
    else if (isAnswer(message)) hasAnswer = true;
    else if (hasAnswer && message.toolResults) reported.add(message);
  }
  return reported;
}

/** One line for each call that has changed something and would change it once more: no summary may lose them. */
export const listDoneCalls = (messages: readonly LlmMessage[]): string =>
  messages
    .flatMap((_, at) => answeredCalls(messages, at))
    .filter(({ call, result }) => wouldActAgain(call.name) && !hasFailed(result))
    .map(({ call }) => `- ${callLine(call)}`)
    .join('\n');

/** A custom tool only calculates. */
function wouldActAgain(tool: string): boolean {
  const effect = toolRegistry.getSideEffects(tool);
  const isAction = !effect || !isReadOnlySideEffect(effect);
  return isAction && !toolRegistry.isSafeToReplay(tool) && !tool.startsWith('custom_');
}

/** Without the long texts that a call may carry. */
const callLine = ({ name, input }: LlmToolCall): string =>
  `${name} ${JSON.stringify(input, (_, value: unknown) =>
    typeof value === 'string' && value.length > MAX_QUOTED_CHARS
      ? `${value.slice(0, MAX_QUOTED_CHARS)}…`
      : value,
  )}`;
