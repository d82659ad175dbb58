import { service } from './service.ts';

/** Puts the cards of Home in order for their reader. */
export interface FeedRanking {
  /** One pass, unless the workspace has one under way. Logs its own failures and never rejects. */
  rankFeedSafe(workspaceId: string): Promise<void>;
}

export const feedRanking = service<FeedRanking>('the ranking of Home');

export interface ProgramReporting {
  /** The playbook belongs to a program whose own cards show its results, so that its runs need no briefing. */
  reportsThroughRecords(workspaceId: string, playbookId: string): boolean;
}

export const programReporting = service<ProgramReporting>('programs');

/** The right of one reducer to publish what a scan has found. */
export interface RfpReductionLease {
  reductionId: string;
  owner: string;
  generation: number;
}

/** What stands behind the card of an opportunity. All of it joins the transaction that writes the card. */
export interface RfpRecords {
  /** Fails when another reducer has taken over. */
  assertCurrentRfpReductionLease(
    lease: RfpReductionLease & { workspaceId: string; runId: string | null },
  ): void;
  /** What a run of a scan writes in place of what it offers; nothing for any other run. Fails when it may not. */
  admitRfpCard(card: {
    workspaceId: string;
    runId: string;
    dedupKey: string;
    payload: Record<string, unknown>;
  }): { title: string; dedupKey: string; payload: Record<string, unknown> } | undefined;
  /** Creates or refreshes the opportunity with the card's dedup key. */
  promoteRfpFeedItem(card: {
    workspaceId: string;
    title: string;
    dedupKey: string | null;
    payload: Record<string, unknown>;
    runId: string | null;
    playbookId: string | null;
    feedItemId: string;
  }): unknown;
}

export const rfpRecords = service<RfpRecords>('the procurement opportunities');
