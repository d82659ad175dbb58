import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';

/** In place of an agent's id: the best-matching agent is chosen for each message. */
export const AUTO_AGENT_ID = '__auto__';

/** Whom a new chat belongs to; the automatic choice comes with its first message. */
export const newSessionAgentId = (selectedAgentId: string): string =>
  selectedAgentId === AUTO_AGENT_ID ? DEFAULT_ASSISTANT_AGENT_ID : selectedAgentId;

export interface PickerState {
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
