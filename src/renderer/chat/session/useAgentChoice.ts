import { useEffect, useMemo, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';

/** In place of an agent's id: the best-matching agent is chosen for each message. */
export const AUTO_AGENT_ID = '__auto__';

/** Whom a new chat belongs to; the automatic choice comes with its first message. */
export const newSessionAgentId = (selectedAgentId: string): string =>
  selectedAgentId === AUTO_AGENT_ID ? DEFAULT_ASSISTANT_AGENT_ID : selectedAgentId;

interface PickerState {
  startingNewConversation: boolean;
  activeSessionId: string | null;
  isAutoMode: boolean;
}

/** Whether the agent picker follows the agent of the chat that is shown. */
export function decidePickerSync({
  startingNewConversation,
  activeSessionId,
  isAutoMode,
}: PickerState): 'consume_new_conversation' | 'skip' | 'sync' {
  if (startingNewConversation) return activeSessionId ? 'consume_new_conversation' : 'skip';
  return isAutoMode ? 'skip' : 'sync';
}

export interface ChatAgent {
  id: string;
  name: string;
  avatar: string;
}

interface AgentChoiceOptions {
  activeSession: { id: string; agentId: string | null } | undefined;
  /** Chosen by the screen around the chat; holds over the picker. */
  selectedAgent: { id: string } | undefined;
  startingNewConversationRef: { current: boolean };
}

/** Who answers: the picker's choice, and what becomes of it. */
export function useAgentChoice({
  activeSession,
  selectedAgent,
  startingNewConversationRef,
}: AgentChoiceOptions) {
  const workspaceId = useActiveProjectId();
  const { data: agents } = api.agents.list.useQuery({ workspaceId });
  const [selectedAgentId, setSelectedAgentId] = useState(DEFAULT_ASSISTANT_AGENT_ID);
  const isAutoMode = selectedAgentId === AUTO_AGENT_ID;
  const sessionId = activeSession?.id ?? null;
  const sessionAgentId = activeSession?.agentId ?? DEFAULT_ASSISTANT_AGENT_ID;

  useEffect(() => {
    const decision = decidePickerSync({
      startingNewConversation: startingNewConversationRef.current,
      activeSessionId: sessionId,
      isAutoMode,
    });
    if (decision === 'consume_new_conversation') startingNewConversationRef.current = false;
    else if (decision === 'sync' && sessionId) setSelectedAgentId(sessionAgentId);
  }, [sessionId, sessionAgentId, isAutoMode, startingNewConversationRef]);

  const activeAgents = useMemo(
    () =>
      (agents ?? [])
        .filter(({ status }) => status === 'active')
        .map(({ id, name, avatar, role }) => ({ id, name, avatar, role })),
    [agents],
  );
  const agentId = selectedAgent?.id ?? (isAutoMode ? sessionAgentId : selectedAgentId);
  const found = agents?.find(({ id }) => id === agentId);
  const activeAgent = useMemo<ChatAgent | undefined>(
    () => found && { id: found.id, name: found.name, avatar: found.avatar },
    [found],
  );
  // One that was switched off meanwhile still answers in its own chats.
  const isListed = !activeAgent || activeAgents.some(({ id }) => id === activeAgent.id);
  return {
    selectedAgentId,
    setSelectedAgentId,
    isAutoMode,
    /** Whom a message goes to unless it is routed. */
    agentId,
    activeAgent,
    activeAgents,
    pickerAgents: isListed ? activeAgents : [...activeAgents, { ...activeAgent, role: '' }],
  };
}
