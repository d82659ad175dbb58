/*
 * Gets the id of the workspace's builder agent, then stores one chat row that points to it and
 * returns both ids.
 */
import { chatSessions, ensureAgentBuilderAgent, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { AGENT_BUILDER_SESSION_TITLE_PREFIX } from '#shared/schemas/chatSessionTitles.ts';

/**
 * Limits the intent alone; the prefix comes on top. Leading spaces use up room, as the cut
 * precedes the trim.
 */
const TITLE_LENGTH = 60;

/** Opens the chat in which the owner designs an agent. Nothing is sent yet. */
export function startBuilderSession(
  workspaceId: string,
  intent: string,
): { sessionId: string; agentId: string } {
  const agentId = ensureAgentBuilderAgent(workspaceId);
  const sessionId = generateId();
  const now = timestamp();
  getDb()
    .insert(chatSessions)
    .values({
      id: sessionId,
      workspaceId,
      agentId,
      title: AGENT_BUILDER_SESSION_TITLE_PREFIX + intent.slice(0, TITLE_LENGTH).trim(),
      createdAt: now,
      updatedAt: now,
    })
    .run();
  return { sessionId, agentId };
}
