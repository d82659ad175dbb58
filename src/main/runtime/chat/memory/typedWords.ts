import { markOutsideText, outsideTextsAmong } from '#main/lib/index.ts';

const MOST_KEPT = 500;

/** Of messages that hold a stranger's words as well, by their ids: what the owner has typed himself. */
const typed = new Map<string, string>();

export function noteTypedWords(
  { workspaceId, messageId, incognito }: { workspaceId: string; messageId: string; incognito: boolean },
  words: string,
): void {
  if (typed.size >= MOST_KEPT) typed.clear();
  typed.set(messageId, /[\p{L}\p{N}]/u.test(words) ? words : '');
  if (!incognito) markOutsideText(workspaceId, { type: 'chat_message', id: messageId });
}

/** Which of a message's words were typed is forgotten when Tavrin ends. From then on none of them counts as the owner's. */
export function typedWordsIn(messages: readonly { id: string; content: string }[]): string {
  const quoting = outsideTextsAmong(messages.map(({ id }) => id));
  return messages
    .map(({ id, content }) => typed.get(id) ?? (quoting.has(id) ? '' : content))
    .join('\n')
    .trim();
}
