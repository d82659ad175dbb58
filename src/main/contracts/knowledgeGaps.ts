import { service } from './service.ts';

/** A moment in which an agent lacked something that only the owner knows. */
export interface GapSignal {
  workspaceId: string;
  kind: 'ask_unattended' | 'ask_unanswered' | 'ask_answered' | 'retrieval_empty';
  question: string;
  answer?: string | undefined;
  runId: string | null;
  sessionId: string | null;
  agentId: string | null;
}

export interface KnowledgeGaps {
  /** Never fails. The same kind and question count once in a run or a chat. */
  recordGapSignal(signal: GapSignal): void;
}

export const knowledgeGaps = service<KnowledgeGaps>('the record of open questions');
