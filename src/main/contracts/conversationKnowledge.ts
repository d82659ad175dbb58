import { service } from './service.ts';

/** The long-term memory and the knowledge base that conversations feed. */
export interface ConversationKnowledge {
  /** Distils the workspace's memories when enough of them have gathered. */
  maybeDistill(workspaceId: string): Promise<void>;
  appendEpisodic(workspaceId: string, text: string, source: string, time: string): void;
}

export const conversationKnowledge = service<ConversationKnowledge>('the knowledge base');
