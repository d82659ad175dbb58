import { service } from './service.ts';

/** What is learned from a chat once its turn is over. */
export interface ChatLearnings {
  /** From the connection tools that the turn has called. */
  extractMcpLearnings(turn: { source: 'chat'; sessionId: string; workspaceId: string }): Promise<void>;
  /** From the report of a research turn on the sources that it used. */
  extractSourceLearnings(turn: { workspaceId: string; report: unknown }): Promise<void>;
}

export const chatLearnings = service<ChatLearnings>('learning from chats');

export interface SourceHints {
  /** Which sources were worth their time in earlier research; empty while too little is known. */
  learnedSourceHints(workspaceId: string): string;
}

export const sourceHints = service<SourceHints>('what research has taught');
