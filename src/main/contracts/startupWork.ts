import { service } from './service.ts';

export interface OpportunityUpkeep {
  /** Turns the workspace's procurement cards into opportunities. */
  backfillRfpOpportunities(workspaceId: string): { promoted: number; skipped: number };
}

export const opportunityUpkeep = service<OpportunityUpkeep>('the procurement opportunities');

export interface RoomReplyUpkeep {
  /** Finds out what became of replies whose sending was cut off. */
  checkUnconfirmedRoomReplies(): Promise<{ checked: number; completed: number }>;
}

export const roomReplyUpkeep = service<RoomReplyUpkeep>('the replies of rooms');
