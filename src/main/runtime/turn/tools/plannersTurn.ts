import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { chatHistory } from '../../chat/chatMessages.ts';
import type { Turn } from '../turn.ts';

/** A workflow is drafted in its planner's chat: what was said and read there tells which addresses are made up. */
export function plannersTurn(
  { runId: _test, parentScopeId: _staging, ...task }: AgentTask,
  givenAddresses: string[] = [],
): Turn {
  const sessionId = getDb()
    .select({ id: authoringSessions.chatSessionId })
    .from(authoringSessions)
    .where(eq(authoringSessions.id, task.authoringSessionId ?? ''))
    .get()?.id;
  const ofChat = sessionId && { sessionId, conversationHistory: chatHistory(sessionId) };
  // No question would reach the owner.
  const asked = { ...task, ...ofChat, givenAddresses, unattended: true };
  const turn: Pick<Turn, 'task' | 'trace' | 'systemPrompt' | 'notes'> = {
    task: asked,
    trace: [],
    systemPrompt: '',
    notes: '',
  };
  return turn as Turn;
}
