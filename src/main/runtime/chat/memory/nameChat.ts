import { and, asc, eq } from 'drizzle-orm';
import { chatMessages, chatSessions, getDb } from '#main/db/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { agentRuntime } from '../../theRuntime.ts';
import { titleFromMessage } from '../../turn/saveAnswer.ts';

/** Gives a chat the name that a model found for it, in place of the beginning of its first message. */
export function nameChat(sessionId: string, name: string): void {
  const title = oneLine(name);
  // A mark in brackets says on which screen a chat is listed.
  if (!title || title.startsWith('[')) return;
  const first = getDb()
    .select({ content: chatMessages.content })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), eq(chatMessages.role, 'user')))
    .orderBy(asc(chatMessages.createdAt))
    .limit(1)
    .get();
  if (!first) return;
  // Any other name was given by the owner, or by what began the chat.
  const isUnnamed = and(
    eq(chatSessions.id, sessionId),
    eq(chatSessions.title, titleFromMessage(first.content)),
  );
  const { changes } = getDb().update(chatSessions).set({ title }).where(isUnnamed).run();
  if (changes > 0) agentRuntime.emit(chatChannel(sessionId), { type: 'chat_named', title });
}
