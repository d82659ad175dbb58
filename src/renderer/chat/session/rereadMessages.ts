import type { ListedChatMessage } from '#main/runtime/index.ts';
import type { api } from '#renderer/shell/procedures/index.ts';

/**
 * Brings the messages that the window knows of a chat up to date. Nothing changes once it is answered, so only
 * what follows the last answer is read: a long chat takes a quarter of a second as a whole.
 */
export async function rereadMessages(
  { chat, client }: ReturnType<typeof api.useUtils>,
  sessionId: string,
): Promise<void> {
  const answer = chat.getMessages
    .getData({ sessionId })
    ?.findLast(({ role, unsaved }) => role === 'assistant' && !unsaved);
  if (answer) {
    // What is being read as a whole may be older than what is read now.
    await chat.getMessages.cancel({ sessionId });
    const end = await client.chat.getMessages.query({ sessionId, from: answer.id }).catch(() => []);
    if (end[0]?.id === answer.id) {
      chat.getMessages.setData({ sessionId }, (known) => known && withEnd(known, end));
      return;
    }
  }
  await chat.getMessages.invalidate({ sessionId });
}

/** The end begins with a message that is known. */
function withEnd(known: ListedChatMessage[], [first, ...later]: ListedChatMessage[]): ListedChatMessage[] {
  return [...known.slice(0, known.findIndex(({ id }) => id === first?.id) + 1), ...later];
}
