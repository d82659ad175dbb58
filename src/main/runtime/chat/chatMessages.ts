import { and, asc, desc, eq, gte, inArray, isNotNull, sql } from 'drizzle-orm';
import { CADENCE_PREFILL } from '#main/contracts/planAuthoring.ts';
import { chatMessages, chatSessions, getDb } from '#main/db/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { messagesForModel, screenMessage } from '#main/lib/index.ts';
import { findChatSession } from './chatSessions.ts';
import { incognitoChatStore, type ChatMessage } from './IncognitoChatStore.ts';
import { tellHistory } from './toldTurns.ts';
import { unsavedAnswers } from './unsavedAnswers.ts';

/** Traces of a long chat can reach hundreds of megabytes; the newest ones up to this size come with the messages. */
const INLINE_TRACE_BYTES = 400_000;
/** Of the tool use of earlier turns, the newest first; older turns are remembered by their words alone. */
const HISTORY_TRACE_BYTES = 500_000;
const HISTORY_MESSAGES = 200;

/** Rows are numbered as they come. Their times say nothing about their order: the clock can be set back. */
const arrival = sql`rowid`;

export interface ListedChatMessage extends ChatMessage {
  roomSource: (typeof chatMessages.$inferSelect)['roomSource'];
  /** There is a trace, too large to come along: ask for it by the message's id. */
  traceOmitted: boolean;
  /** The store could not take it yet. It is lost if Tavrin is closed before it can. */
  unsaved?: true;
}

export interface SentMessage {
  workspaceId: string;
  /** Null for one that began a chat. */
  sessionId: string | null;
  content: string;
  sentAt: string;
}

/** Whether the owner's message has come to stand in its chat. A window that ends on the way is not told. */
export function hasArrived({ workspaceId, sessionId, content, sentAt }: SentMessage): boolean {
  const begun = getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .where(and(eq(chatSessions.workspaceId, workspaceId), gte(chatSessions.updatedAt, sentAt)))
    .all();
  const ids = sessionId === null ? begun.map(({ id }) => id) : [sessionId];
  const isSame = and(
    inArray(chatMessages.sessionId, ids),
    gte(chatMessages.createdAt, sentAt),
    eq(chatMessages.role, 'user'),
    eq(chatMessages.content, screenMessage(content)),
  );
  return getDb().select({ id: chatMessages.id }).from(chatMessages).where(isSame).get() !== undefined;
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
  const stored = readMessages(sessionId, INLINE_TRACE_BYTES, from);
  if (from !== undefined && stored.length === 0) return [];
  const unsaved = unsavedAnswers(sessionId);
  return [
    ...stored.filter((message) => !isForPlannerOnly(message)),
    ...unsaved.map((answer) => ({ ...answer, traceOmitted: false, unsaved: true as const })),
  ];
}

/** The planner reads it among its instructions. To the owner, who chose the schedule, it says nothing. */
const isForPlannerOnly = ({ role, content }: ChatMessage): boolean =>
  role === 'system' && content.startsWith(CADENCE_PREFILL);

/** Without a limit on their number; only as many traces as fit, the newest first. */
function readMessages(sessionId: string, traceBytes: number, from?: string): ListedChatMessage[] {
  const { executionTrace, ...columns } = columnsOf();
  const rows = getDb()
    // The size of a text stands in its row's header: the trace itself is not read for it.
    .select({ ...columns, size: sql<number | null>`octet_length(${executionTrace})` })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), from === undefined ? undefined : isFrom(from)))
    .orderBy(asc(arrival))
    .all();

  const total = rows.reduce((sum, { size }) => sum + (size ?? 0), 0);
  const left = inSteps(Math.max(0, total - traceBytes), traceBytes);
  let passed = 0;
  const inline = rows
    .filter(({ size }) => size !== null && (passed += size) - size >= left)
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

/**
 * How much of a long chat's beginning is left out: a fifth of the limit more at a time. If a little went with each
 * message, no question would begin like the one before, and a vendor's cache would hold nothing of it.
 */
const inSteps = (excess: number, limit: number): number => Math.ceil(excess / (limit / 5)) * (limit / 5);

const isFrom = (id: string) => sql`${arrival} >= (SELECT rowid FROM ${chatMessages} WHERE id = ${id})`;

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
  ending: chatMessages.ending,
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

/** The chat as its next turn reads it, without the messages that this turn gets to answer if they are stored already. */
export function chatHistory(sessionId: string, ...asked: (string | undefined)[]): LlmMessage[] {
  const messages: ChatMessage[] = incognitoChatStore.has(sessionId)
    ? incognitoChatStore.list(sessionId)
    : readMessages(sessionId, HISTORY_TRACE_BYTES);
  const left = Math.max(0, messages.length - HISTORY_MESSAGES);
  const rows = messagesForModel(messages.slice(inSteps(left, HISTORY_MESSAGES))).filter(
    ({ id }) => !asked.includes(id),
  );
  const history = tellHistory(sessionId, rows, isOnPrivateRoute(sessionId));
  // Vendors refuse a conversation that the model begins.
  return history[0]?.role === 'assistant'
    ? [{ role: 'user', content: '[Earlier conversation omitted]' }, ...history]
    : history;
}

/** Whether the chat was on the private route when that was last noted. What continues it unasked must stay there. */
export const isOnPrivateRoute = (sessionId: string): boolean =>
  getDb()
    .select({ isPrivate: chatMessages.private })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), isNotNull(chatMessages.private)))
    .orderBy(desc(arrival))
    .limit(1)
    .get()?.isPrivate === true;
