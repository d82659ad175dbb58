import { desc, eq } from 'drizzle-orm';
import { type AgentTask } from '#main/contracts/agents.ts';
import { agents, authoringSessions, chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { generateId } from '#shared/ids.ts';
import { markOutsideText, markWork, screenMessage, refusal } from '#main/lib/index.ts';
import { mergeDirectMaterialRefs } from '../context/materialRefs.ts';
import { agentRuntime } from '../theRuntime.ts';
import { resolveModelUnaliased } from '../turn/chooseModel.ts';
import { followTurn } from './afterTurn.ts';
import { chatHistory } from './chatMessages.ts';
import { findChatSession, type ChatSession } from './chatSessions.ts';
import { incognitoChatStore } from './IncognitoChatStore.ts';
import { saveWaitingAnswers } from './unsavedAnswers.ts';

export interface ChatMessageInput extends Pick<
  AgentTask,
  'workspaceId' | 'researchMode' | 'pageContext' | 'contextRefs' | 'excludeContextIds' | 'requiredReview'
> {
  sessionId: string;
  agentId?: string | null | undefined;
  content: string;
  modelOverride?: string | null | undefined;
  mode?: AgentTask['mode'];
  /** A button has written it, with what somebody else may have said. */
  isComposed?: boolean | undefined;
  /** What is left of it without what was pasted. Missing where nothing was. */
  typed?: string | undefined;
}

/** Stores the owner's message and starts the turn that answers it, or hands it to the one that is running. */
export async function sendChatMessage(
  input: ChatMessageInput,
): Promise<{ userMessageId: string; queued: boolean }> {
  const { sessionId, workspaceId } = input;
  const session = findChatSession(sessionId);
  if (!session) throw refusal('This chat no longer exists. Start a new one.');
  if (session.workspaceId !== workspaceId) throw refusal('This chat belongs to another project.');

  // Before it is stored: the window gives a refused text back to the composer.
  const content = screenMessage(input.content);
  // A message must not come to stand before the answer that it follows.
  const unsaved = saveWaitingAnswers(sessionId);
  if (unsaved) throw unsaved;

  const typed = input.isComposed ? '' : input.typed;
  if (typed !== undefined) markWork(workspaceId, sessionId, session);
  if (input.isComposed) {
    markOutsideText(workspaceId, { type: 'chat', id: sessionId });
  }
  const userMessageId = generateId();
  const task = { ...taskFor(session, { ...input, content }), userMessageId };
  storeUserMessage(session, task, userMessageId, typed);
  const queued = agentRuntime.isChatSessionActive(sessionId);
  try {
    task.conversationHistory = chatHistory(sessionId, userMessageId);
    const messageId = await agentRuntime.sendMessage(task);
    // A message that joins a turn is part of it: what follows the turn must happen once.
    if (!queued) followTurn({ sessionId, messageId, task });
  } catch (error) {
    // The window gives the text back to the composer, so it must not stand in the chat as well.
    forgetUserMessage(session, userMessageId);
    throw error;
  }
  return { userMessageId, queued };
}

export function taskFor(
  session: ChatSession,
  { content, agentId, modelOverride, isComposed: _noted, typed: _kept, ...input }: ChatMessageInput,
): AgentTask {
  const acting = agentId ?? session.agentId ?? DEFAULT_ASSISTANT_AGENT_ID;
  const agent = getDb()
    .select({
      enabledSkills: agents.enabledSkills,
      permissions: agents.permissions,
      tools: agents.tools,
      agentType: agents.agentType,
    })
    .from(agents)
    .where(eq(agents.id, acting))
    .get();
  if (!agent && acting !== DEFAULT_ASSISTANT_AGENT_ID) {
    throw refusal('This agent no longer exists. Choose another one for this chat.');
  }
  const authoring = getDb()
    .select({ id: authoringSessions.id })
    .from(authoringSessions)
    .where(eq(authoringSessions.chatSessionId, session.id))
    .orderBy(desc(authoringSessions.createdAt))
    .get();
  return {
    ...input,
    contextRefs: mergeDirectMaterialRefs(input.workspaceId, session.id, acting, input.contextRefs ?? []),
    type: 'chat',
    mode: input.mode ?? 'action',
    agentId: acting,
    userMessage: content,
    ...(modelOverride && { modelOverride }),
    ...(agent?.enabledSkills && { enabledSkills: agent.enabledSkills }),
    ...(agent && { agentPermissions: agent.permissions, agentToolWhitelist: agent.tools }),
    ...(agent?.agentType === 'research' && { researchMode: true }),
    ...(session.incognito && { incognito: true }),
    ...(authoring && { authoringSessionId: authoring.id }),
  };
}

function storeUserMessage(
  { id: sessionId, incognito }: ChatSession,
  task: AgentTask,
  id: string,
  typed: string | undefined,
): void {
  const content = task.userMessage ?? '';
  const message = { id, sessionId, role: 'user' as const, content, createdAt: timestamp() };
  if (incognito) {
    incognitoChatStore.append({
      ...message,
      model: null,
      mode: null,
      executionTrace: null,
      tokenUsage: null,
      ending: null,
    });
  } else {
    // A turn that is cut off leaves no answer to tell by which route it went.
    const routed = { ...task };
    resolveModelUnaliased(routed);
    getDb()
      .insert(chatMessages)
      .values({ ...message, private: routed.private ?? false, typed })
      .run();
    if (typed !== undefined) markOutsideText(task.workspaceId, { type: 'chat_message', id });
  }
}

function forgetUserMessage({ id: sessionId, incognito }: ChatSession, messageId: string): void {
  if (incognito) incognitoChatStore.remove(sessionId, messageId);
  else getDb().delete(chatMessages).where(eq(chatMessages.id, messageId)).run();
}
