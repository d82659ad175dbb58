/*
 * Sends a stored message to its planner once more, as an 'action' chat turn within the same chat
 * and authoring session. The planner's skills, permissions and tools are read at that moment, and
 * a rejected send reaches the caller.
 */
import { eq } from 'drizzle-orm';
import { agentRuntime } from '#main/contracts/agents.ts';
import { agents, getDb } from '#main/db/index.ts';
import { chatHistory } from '#main/runtime/index.ts';

export interface DraftingTurn {
  workspaceId: string;
  chatSessionId: string;
  authoringSessionId: string;
  plannerAgentId: string;
  /** The message that waits; it is stored already. */
  pendingMessageId: string;
  userMessage: string;
}

/** Starts a planner's turn again. Fails when it cannot be started. */
export async function rekickDraftingTurn(turn: DraftingTurn): Promise<void> {
  // Without a row for the planner this is undefined: the turn is still sent, with empty
  // permissions and tools and without enabledSkills.
  const planner = getDb()
    .select({ enabledSkills: agents.enabledSkills, permissions: agents.permissions, tools: agents.tools })
    .from(agents)
    .where(eq(agents.id, turn.plannerAgentId))
    .get();
  // The waiting message travels as userMessage although it is stored already, hence its id goes to
  // chatHistory too.
  await agentRuntime.sendMessage({
    type: 'chat',
    workspaceId: turn.workspaceId,
    agentId: turn.plannerAgentId,
    mode: 'action',
    sessionId: turn.chatSessionId,
    userMessage: turn.userMessage,
    conversationHistory: chatHistory(turn.chatSessionId, turn.pendingMessageId),
    ...(planner?.enabledSkills && { enabledSkills: planner.enabledSkills }),
    agentPermissions: planner?.permissions ?? [],
    agentToolWhitelist: planner?.tools ?? [],
    authoringSessionId: turn.authoringSessionId,
  });
}
