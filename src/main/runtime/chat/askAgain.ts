import { desc, eq, sql } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { agentRuntime } from '../theRuntime.ts';
import { chatHistory, isOnPrivateRoute } from './chatMessages.ts';
import { findChatSession } from './chatSessions.ts';
import { taskFor } from './sendChatMessage.ts';

const CLOSED_NOTICE =
  "[System notice] Tavrin was closed while a call of yours waited for the owner's approval, so that call was not made. They are asked again now. What you had done before it still stands: do none of it twice, and look first where you are not sure.";

export interface WaitingCall {
  workspaceId: string;
  sessionId: string;
  /** Of the question that nobody has answered. */
  inputId: string;
  toolName: string;
  args: Record<string, unknown>;
}

/** Asks the owner once more about a call as it was written. The model is only asked once they have answered. */
export async function askAgain(call: WaitingCall): Promise<void> {
  const { workspaceId, sessionId, inputId, toolName, args } = call;
  const session = findChatSession(sessionId);
  if (!session) return;
  forgetUnansweredRepeat(sessionId);
  await agentRuntime.sendMessage({
    ...taskFor(session, { workspaceId, sessionId, content: CLOSED_NOTICE }),
    conversationHistory: chatHistory(sessionId),
    callsToBegin: [{ id: generateId(), name: toolName, input: args, repeats: inputId }],
    ...(isOnPrivateRoute(sessionId) && { private: true }),
  });
}

/** Otherwise the chat would say once for each start that Tavrin was closed. */
function forgetUnansweredRepeat(sessionId: string): void {
  const last = getDb()
    .select({ id: chatMessages.id, trace: chatMessages.executionTrace })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, sessionId))
    .orderBy(desc(sql`rowid`))
    .limit(1)
    .get();
  const calls = last?.trace?.filter(({ type }) => type === 'tool_call') ?? [];
  if (last && calls.length === 1 && calls[0]?.repeats)
    getDb().delete(chatMessages).where(eq(chatMessages.id, last.id)).run();
}
