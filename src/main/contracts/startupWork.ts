import { service } from './service.ts';

/** Connections that every installation gets without asking. */
export interface AutomaticConnections {
  /**
   * Connects the owner's files unless any workspace has that connection. Its row is there before this
   * first waits, so two calls make one connection. A connection that fails does not reject.
   */
  autoConnectFilesystem(workspaceId: string): Promise<void>;
  /** The same for reading web pages. */
  autoConnectFetch(workspaceId: string): Promise<void>;
}

export const automaticConnections = service<AutomaticConnections>('the automatic connections');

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
