import { and, eq, isNotNull, ne } from 'drizzle-orm';
import { rowIdOfMessageId } from '#main/email/index.ts';
import { getDb, rfpEmailMessages as messages, rfpEmailOutbox as outbox } from '#main/db/index.ts';

/**
 * Where a reply stands in Gmail: under the received mail with this row id, else under the conversation's newest sent
 * one. A held mail may be a stranger's, and is never answered.
 */
export function replyBinding(
  conversationId: string,
  messageRowId?: string | null,
): { threadId: string; replyToMessageId: string } {
  const db = getDb();
  const { threadId, replyToMessageId } =
    db
      .select({ threadId: messages.threadId, replyToMessageId: messages.messageId })
      .from(messages)
      .where(
        and(
          eq(messages.id, messageRowId ?? ''),
          eq(messages.conversationId, conversationId),
          ne(messages.state, 'held'),
        ),
      )
      .get() ??
    db
      .select({ threadId: outbox.threadId, replyToMessageId: outbox.messageId })
      .from(outbox)
      .where(
        and(eq(outbox.conversationId, conversationId), eq(outbox.state, 'sent'), isNotNull(outbox.threadId)),
      )
      .orderBy(outbox.createdAt)
      .all()
      .at(-1) ??
    {};
  if (!threadId || replyToMessageId === undefined) throw new Error('No delivered digest binding');
  // An id of our own outbox is on no mail that anybody has received.
  return { threadId, replyToMessageId: rowIdOfMessageId(replyToMessageId) ? '' : replyToMessageId };
}
