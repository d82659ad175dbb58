import type { RoomScope } from './agents.ts';
import { service } from './service.ts';

/** The scope that the room's stored request gives, whatever a run or a caller carries. */
export interface VerifiedRoomScope {
  roomId: string;
  requestId: string;
  requester: { kind: string; accountId: string | null };
}

/** What decisions about outside actions of a room rest on. */
export interface RoomAuthority {
  /** Fails when no stored request backs the scope. */
  validateProgramRoomExecutionScope(workspaceId: string, carried: RoomScope): VerifiedRoomScope;
  hasRoom(workspaceId: string, roomId: string): boolean;
  /** Who made the card button that the request was started with: "generator", "catalog" and the like. */
  cardActionOrigin(workspaceId: string, requestId: string): string | null;
}

export const roomAuthority = service<RoomAuthority>('the authority of rooms');
