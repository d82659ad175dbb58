import { service } from './service.ts';

/** A room that looks after something for good, in the workspace already or ready to be added. */
export interface RoomOffer {
  name: string;
  does: string;
}

export interface RoomOffers {
  listRoomOffers(workspaceId: string): RoomOffer[];
}

export const roomOffers = service<RoomOffers>('the offers of rooms');
