import type { AgentTask } from '#main/contracts/agents.ts';
import { createExchangeMemory } from '#main/knowledge/index.ts';
import { findChatSession } from '../chatSessions.ts';
import { tellsAnything, whatOwnerTellsIn } from './askWhatOwnerTold.ts';

/**
 * Keeps what the owner has told before his message is answered. The answer may wait for days until he approves
 * something, or never come, and meanwhile other work must know.
 */
export async function keepToldSoFar(sessionId: string, messageId: string, task: AgentTask): Promise<void> {
  const { workspaceId, userMessage, private: isPrivate } = task;
  const told = await whatOwnerTellsIn(task);
  // He may have deleted the chat meanwhile.
  if (!tellsAnything(told) || !findChatSession(sessionId)) return;
  const text = `User: ${userMessage}`;
  createExchangeMemory({ workspaceId, sessionId, messageId, text, private: isPrivate }, told);
}
