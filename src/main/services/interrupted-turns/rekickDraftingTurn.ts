import { and, asc, eq, inArray, ne } from 'drizzle-orm';
import { agentRuntime } from '#main/contracts/agents.ts';
import { agents, chatMessages, getDb } from '#main/db/index.ts';
import { buildLLMHistory } from '#main/models/index.ts';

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
  const { role, content, executionTrace } = chatMessages;
  const earlier = getDb()
    .select({ role, content, executionTrace })
    .from(chatMessages)
    .where(
      and(
        eq(chatMessages.sessionId, turn.chatSessionId),
        ne(chatMessages.id, turn.pendingMessageId),
        inArray(role, ['user', 'assistant']),
      ),
    )
    .orderBy(asc(chatMessages.createdAt))
    .all();
  const planner = getDb()
    .select({ enabledSkills: agents.enabledSkills, permissions: agents.permissions, tools: agents.tools })
    .from(agents)
    .where(eq(agents.id, turn.plannerAgentId))
    .get();
  await agentRuntime.sendMessage({
    type: 'chat',
    workspaceId: turn.workspaceId,
    agentId: turn.plannerAgentId,
    mode: 'action',
    sessionId: turn.chatSessionId,
    userMessage: turn.userMessage,
    conversationHistory: buildLLMHistory(earlier),
    ...(planner?.enabledSkills && { enabledSkills: planner.enabledSkills }),
    agentPermissions: planner?.permissions ?? [],
    agentToolWhitelist: planner?.tools ?? [],
    authoringSessionId: turn.authoringSessionId,
  });
}
