import { and, asc, desc, eq, inArray, sql } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import { findChatSession } from './chatSessions.ts';
import { incognitoChatStore, type ChatMessage } from './IncognitoChatStore.ts';

/** Traces of a long chat can reach hundreds of megabytes; the newest ones up to this size come with the messages. */
const INLINE_TRACE_BYTES = 400_000;

export interface ListedChatMessage extends ChatMessage {
  roomSource: (typeof chatMessages.$inferSelect)['roomSource'];
  /** There is a trace, too large to come along: ask for it by the message's id. */
  traceOmitted: boolean;
}

/**
 * The chat's messages, oldest first: all of them, or from the one with the id `from` on. Nothing when that one is
 * not in the chat.
 */
export function getChatMessages(sessionId: string, from?: string): ListedChatMessage[] {
  if (incognitoChatStore.has(sessionId) || findChatSession(sessionId)?.incognito) {
    const messages = incognitoChatStore.list(sessionId);
    const start = from === undefined ? 0 : messages.findIndex(({ id }) => id === from);
    return messages
      .slice(start === -1 ? messages.length : start)
      .map((message) => ({ ...message, roomSource: null, traceOmitted: false }));
  }
  return readMessages(sessionId, INLINE_TRACE_BYTES, from);
}

/** Without a limit on their number; only as many traces as fit, the newest first. */
export function readMessages(sessionId: string, traceBytes: number, from?: string): ListedChatMessage[] {
  const { executionTrace, ...columns } = columnsOf();
  const rows = getDb()
    // The size of a text stands in its row's header: the trace itself is not read for it.
    .select({ ...columns, size: sql<number | null>`octet_length(${executionTrace})` })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), from === undefined ? undefined : isFrom(from)))
    .orderBy(asc(chatMessages.createdAt), asc(sql`rowid`))
    .all();

  let left = traceBytes;
  const inline = rows
    .toReversed()
    .filter(({ size }) => size !== null && (left -= size) >= 0)
    .map(({ id }) => id);
  const traces = new Map(
    getDb()
      .select({ id: chatMessages.id, trace: executionTrace })
      .from(chatMessages)
      .where(inArray(chatMessages.id, inline))
      .all()
      .map(({ id, trace }) => [id, trace]),
  );
  return rows.map(({ size, ...message }) => {
    const trace = traces.get(message.id) ?? null;
    return { ...message, executionTrace: trace, traceOmitted: size !== null && trace === null };
  });
}

const isFrom = (id: string) =>
  sql`(${chatMessages.createdAt}, rowid) >= (SELECT created_at, rowid FROM ${chatMessages} WHERE id = ${id})`;

const columnsOf = () => ({
  id: chatMessages.id,
  sessionId: chatMessages.sessionId,
  role: chatMessages.role,
  content: chatMessages.content,
  model: chatMessages.model,
  mode: chatMessages.mode,
  tokenUsage: chatMessages.tokenUsage,
  createdAt: chatMessages.createdAt,
  roomSource: chatMessages.roomSource,
  executionTrace: chatMessages.executionTrace,
});

export function getChatMessageTrace(messageId: string): Record<string, unknown>[] {
  const row = getDb()
    .select({ trace: chatMessages.executionTrace })
    .from(chatMessages)
    .where(eq(chatMessages.id, messageId))
    .get();
  return row?.trace ?? [];
}

/** The newest messages in the order in which they were written. */
export const newestMessages = (sessionId: string, limit: number) =>
  getDb()
    .select({ role: chatMessages.role, content: chatMessages.content })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, sessionId))
    .orderBy(desc(chatMessages.createdAt), desc(sql`rowid`))
    .limit(limit)
    .all()
    .toReversed();
