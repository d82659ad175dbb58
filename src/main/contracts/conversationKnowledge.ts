import { service } from './service.ts';

/** The long-term memory and the knowledge base that conversations feed. */
export interface ConversationKnowledge {
  /** `deduped`: the same text had been captured before, and nothing was written. */
  captureSource(source: {
    workspaceId: string;
    kind: 'chat_exchange';
    content: string;
    metadata: Record<string, unknown>;
  }): Promise<{ sourceId: string; deduped: boolean }>;
  /** One model call. Writes the claims that it finds under the source. */
  extractClaims(source: {
    workspaceId: string;
    sourceId: string;
    sourceKind: 'chat_exchange';
    content: string;
  }): Promise<void>;
  /** Distils the workspace's memories when enough of them have gathered. */
  maybeDistill(workspaceId: string): Promise<void>;
  appendEpisodic(workspaceId: string, text: string, source: string, time: string): void;
}

export const conversationKnowledge = service<ConversationKnowledge>('the knowledge base');
