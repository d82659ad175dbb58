import { service } from './service.ts';

export interface CriticSource {
  title?: string | null;
  url?: string | null;
  content?: string | null;
}

/** Reads a draft beside the material that its author had. */
export interface FinalizationCritic {
  /** What the sources don't bear out. Fails without a model and when the month's budget is spent. */
  criticCall(
    content: string,
    sources: readonly CriticSource[],
    workspaceId?: string,
  ): Promise<{ unsupported: { excerpt: string; reason: string }[] }>;
}

export const finalizationCritic = service<FinalizationCritic>('the check of drafts');
