import type { AgentTask } from '#main/contracts/agents.ts';
import { createExchangeMemory } from '#main/knowledge/index.ts';
import type { OwnersAnswer } from '../../turn/ownerChanges.ts';
import { findChatSession } from '../chatSessions.ts';
import { tellsAnything, whatOwnerHasTold } from './askWhatOwnerTold.ts';

/**
 * Keeps what the owner has told before his message is answered. The answer may wait for days until he approves
 * something, or never come, and meanwhile other work must know.
 */
export async function keepToldSoFar(
  { sessionId, messageId, task }: { sessionId: string; messageId: string; task: AgentTask },
  answers: readonly OwnersAnswer[],
): Promise<void> {
  const { workspaceId, userMessage, private: isPrivate } = task;
  const told = await whatOwnerHasTold(task, answers);
  // He may have deleted the chat meanwhile.
  if (!tellsAnything(told) || !findChatSession(sessionId)) return;
  const text = [userMessage, ...answers.map(({ answer }) => answer)]
    .map((words) => `User: ${words}`)
    .join('\n\n');
  createExchangeMemory({ workspaceId, sessionId, messageId, text, private: isPrivate }, told);
}
