import type { LlmMessage } from '#main/models/index.ts';
import { PLAN_SENTINEL } from '../../limits.ts';

export const OMITTED = '[Earlier conversation omitted]';
/** What a turn says to its model by itself; the plan is told again after each compression. */
const PASSING_OPENINGS = ['[System notice', PLAN_SENTINEL, OMITTED];

export const isSummary = ({ content }: LlmMessage): boolean =>
  /^(?:\[Phase progress: .*\]\n)?\[Earlier conversation summary\]/.test(content);

/** Whether somebody has said it to the model: the owner, or who gave it its work. A summary of earlier work counts too. */
export const isSaid = ({ role, content, toolResults }: LlmMessage): boolean =>
  role === 'user' &&
  !toolResults?.length &&
  content.trim() !== '' &&
  !PASSING_OPENINGS.some((opening) => content.startsWith(opening));

/**
 * The messages that stay word for word, the newest first, as long as there is room. The request that is worked on
 * stays however long it is.
 */
export function standingMessages(
  messages: readonly LlmMessage[],
  room: number,
  request: LlmMessage | undefined,
): Set<LlmMessage> {
  const standing = new Set<LlmMessage>();
  let left = room;
  for (const message of messages.filter(isSaid).toReversed()) {
    const { length } = message.content;
    if (message !== request && length > left) continue;
    left -= length;
    standing.add(message);
  }
  return standing;
}
