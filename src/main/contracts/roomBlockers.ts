import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { service } from './service.ts';

export interface RoomBlockers {
  /** Stores on the card what kept the run from resolving it, if anything did. */
  persistRoomResolutionBlocker(
    workspaceId: string,
    programId: string,
    runId: string,
    cardId: string,
    events: readonly AgentEvent[],
    missingPublication: boolean,
  ): void;
}

export const roomBlockers = service<RoomBlockers>('the cards of rooms');
