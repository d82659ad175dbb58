import { service } from './service.ts';

export interface CriticSource {
  title?: string | null;
  url?: string | null;
  content?: string | null;
}

/** Reads a draft beside the material that its author had. */
export interface FinalizationCritic {
  /**
   * What the sources don't bear out. Fails without a model and when the month's budget is spent. `isPrivate`: only the
   * private route's model may read the draft.
   */
  criticCall(
    content: string,
    sources: readonly CriticSource[],
    workspaceId?: string,
    isPrivate?: boolean,
  ): Promise<{ unsupported: { excerpt: string; reason: string }[] }>;
}

export const finalizationCritic = service<FinalizationCritic>('the check of drafts');
