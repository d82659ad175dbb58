import { asc, desc, eq, inArray, sql } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, chatMessages, getDb, timestamp, unfinishedAnswers } from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { agentRuntime } from '../theRuntime.ts';
import { followTurn } from './afterTurn.ts';
import { chatHistory, isOnPrivateRoute } from './chatMessages.ts';
import { type ChatSession, findChatSession } from './chatSessions.ts';
import { taskFor } from './sendChatMessage.ts';

const CLOSED_NOTICE =
  "[System notice] Tavrin was closed while calls of yours waited for the owner's approval. The owner is asked about them again now. What you had done before them still stands: do none of it twice, and look first where you are not sure.";

export interface WaitingCall {
  workspaceId: string;
  sessionId: string;
  /** Of the question that nobody has answered, or whose yes came to nothing. Of the call itself where nobody was asked yet. */
  inputId: string;
  toolName: string;
  args: Record<string, unknown>;
}

/** Asks the owner once more about a call as it was written. The model is only asked once they have answered. */
export async function askAgain(call: WaitingCall): Promise<void> {
  const { workspaceId, sessionId, inputId, toolName, args } = call;
  const session = findChatSession(sessionId);
  if (!session) return;
  const { callsBehind, unread } = takeCutOffAnswer(sessionId);
  const calls = [
    { id: generateId(), name: toolName, input: args, repeats: inputId },
    ...callsBehind.filter(({ repeats }) => repeats !== inputId),
  ];
  const task: AgentTask = {
    ...taskFor(session, { workspaceId, sessionId, content: CLOSED_NOTICE, agentId: writerOf(session) }),
    conversationHistory: chatHistory(sessionId, ...unread.map(({ id }) => id)),
    callsToBegin: calls,
    ...(isOnPrivateRoute(sessionId) && { private: true }),
  };
  const messageId = await agentRuntime.sendMessage(task);
  followTurn({ sessionId, messageId, task });
  // Also what he wrote while it waited waits on.
  for (const { id, content } of unread)
    await agentRuntime.sendMessage({ ...task, userMessage: content, userMessageId: id });
  keepBegun(
    { id: messageId, sessionId, private: task.private ?? false },
    calls,
    unread.map(({ id }) => id),
  );
}

/** Until the turn has come to its question, it has stored nothing itself, and Tavrin may end once more. */
function keepBegun(
  answer: Pick<typeof unfinishedAnswers.$inferInsert, 'id' | 'sessionId' | 'private'>,
  [first, ...behind]: NonNullable<AgentTask['callsToBegin']>,
  unreadIds: string[],
): void {
  if (!first) return;
  const { id, name: tool, input, repeats } = first;
  const executionTrace = [
    { type: 'tool_call', tool, input, id, repeats },
    { type: 'tool_result', tool, output: { error: NEVER_RAN }, durationMs: 0, outcome: 'error', id },
    ...behind.map((call) => ({ type: 'tool_requested', tool: call.name, input: call.input, id: call.id })),
  ];
  getDb()
    .insert(unfinishedAnswers)
    .values({ ...answer, executionTrace, unreadIds, createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
}

/** What an agent has written waits on when the agent itself has been deleted. */
function writerOf({ agentId }: ChatSession): string {
  const { id } = agents;
  const writer = agentId && getDb().select({ id }).from(agents).where(eq(id, agentId)).get();
  return writer ? writer.id : DEFAULT_ASSISTANT_AGENT_ID;
}

/**
 * What the last answer left undone: the calls that it had written and not begun, each of which waits until the owner
 * has answered the one before, and the messages that it had not read.
 */
function takeCutOffAnswer(sessionId: string) {
  const last = getDb()
    .select({ id: chatMessages.id, trace: chatMessages.executionTrace, ending: chatMessages.ending })
    .from(chatMessages)
    .where(eq(chatMessages.sessionId, sessionId))
    .orderBy(desc(sql`rowid`))
    .limit(1)
    .get();
  const trace = last?.trace ?? [];
  const calls = trace.filter(({ type }) => type === 'tool_call');
  const { unreadIds = [], ...ending } = last?.ending ?? {};
  const unread = getDb()
    .select({ id: chatMessages.id, content: chatMessages.content })
    .from(chatMessages)
    .where(inArray(chatMessages.id, unreadIds))
    .orderBy(asc(sql`rowid`))
    .all();
  // An unanswered repeat goes: the chat would say once for each start that Tavrin was closed.
  if (last && calls.length === 1 && calls[0]?.repeats)
    getDb().delete(chatMessages).where(eq(chatMessages.id, last.id)).run();
  else if (last && unread.length > 0)
    getDb()
      .update(chatMessages)
      .set({ ending: ending as AnswerEnding })
      .where(eq(chatMessages.id, last.id))
      .run();
  const callsBehind: NonNullable<AgentTask['callsToBegin']> = trace.flatMap(({ type, id, tool, input }) => {
    const name = textOf(tool);
    // What was too long to keep is no record any more, and of a secret only a mark was kept.
    const isWhole = isRecord(input) && !JSON.stringify(input).includes('[REDACTED:');
    return type === 'tool_requested' && name && isWhole
      ? [{ id: generateId(), name, input, repeats: textOf(id) ?? '' }]
      : [];
  });
  return { callsBehind, unread };
}
