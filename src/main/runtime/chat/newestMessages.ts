import { desc, eq, sql } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import { messagesForModel } from '#main/lib/index.ts';

/** The newest messages that a model may read, in the order in which they came. */
export function newestMessages(sessionId: string, limit: number) {
  const { id, role, content, ending, createdAt, forgottenAt, private: isPrivate } = chatMessages;
  return messagesForModel(
    getDb()
      .select({ id, role, content, ending, createdAt, forgottenAt, private: isPrivate })
      .from(chatMessages)
      .where(eq(chatMessages.sessionId, sessionId))
      .orderBy(desc(sql`rowid`))
      .limit(limit)
      .all()
      .toReversed(),
  );
}
