import { and, inArray, isNotNull } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import { outsideTextsAmong } from '#main/lib/index.ts';

/** The owner's own words: without what he has pasted, and nothing of what a button has written for him. */
export function typedWordsIn(messages: readonly { id: string; content: string }[]): string {
  const ids = messages.map(({ id }) => id);
  const { id: messageId, typed } = chatMessages;
  const rows = getDb()
    .select({ id: messageId, typed })
    .from(chatMessages)
    .where(and(inArray(messageId, ids), isNotNull(typed)))
    .all();
  // Between two pastes there may be nothing but a comma.
  const typedIn = new Map(
    rows.map((row) => [row.id, /[\p{L}\p{N}]/u.test(row.typed ?? '') ? row.typed : '']),
  );
  // Of older messages only the mark tells that they hold a stranger's words.
  const quoting = outsideTextsAmong(ids);
  return messages
    .map(({ id, content }) => typedIn.get(id) ?? (quoting.has(id) ? '' : content))
    .join('\n')
    .trim();
}
