import { desc, eq, sql } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { chatMessages, getDb } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { agentRuntime } from '../theRuntime.ts';
import { followTurn } from './afterTurn.ts';
import { chatHistory, isOnPrivateRoute } from './chatMessages.ts';
import { findChatSession } from './chatSessions.ts';
import { taskFor } from './sendChatMessage.ts';

const CLOSED_NOTICE =
  "[System notice] Tavrin was closed while a call of yours waited for the owner's approval, so neither that call nor any behind it was made. They are asked again now. What you had done before it still stands: do none of it twice, and look first where you are not sure.";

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
  const callsBehind = takeCutOffAnswer(sessionId);
  const task: AgentTask = {
    ...taskFor(session, { workspaceId, sessionId, content: CLOSED_NOTICE }),
    conversationHistory: chatHistory(sessionId),
    callsToBegin: [{ id: generateId(), name: toolName, input: args, repeats: inputId }, ...callsBehind],
    ...(isOnPrivateRoute(sessionId) && { private: true }),
  };
  const messageId = await agentRuntime.sendMessage(task);
  followTurn({ sessionId, messageId, task });
}

/** The calls that the last answer had written and not begun: each waits until the owner has answered the one before. */
function takeCutOffAnswer(sessionId: string): NonNullable<AgentTask['callsToBegin']> {
  const last = getDb()
    .select({ id: chatMessages.id, trace: chatMessages.executionTrace, ending: chatMessages.ending })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, sessionId))
    .orderBy(desc(sql`rowid`))
    .limit(1)
    .get();
  const trace = last?.trace ?? [];
  const calls = trace.filter(({ type }) => type === 'tool_call');
  // An unanswered repeat goes: the chat would say once for each start that Tavrin was closed.
  if (last && calls.length === 1 && calls[0]?.repeats && !last.ending?.unreadIds)
    getDb().delete(chatMessages).where(eq(chatMessages.id, last.id)).run();
  return trace.flatMap(({ type, id, tool, input }) => {
    const name = textOf(tool);
    // What was too long to keep is no record any more, and of a secret only a mark was kept.
    const isWhole = isRecord(input) && !JSON.stringify(input).includes('[REDACTED:');
    return type === 'tool_requested' && name && isWhole
      ? [{ id: generateId(), name, input, repeats: textOf(id) ?? '' }]
      : [];
  });
}
