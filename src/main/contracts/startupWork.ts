import { service } from './service.ts';

export interface RoomReplyUpkeep {
  /** Finds out what became of replies whose sending was cut off. */
  checkUnconfirmedRoomReplies(): Promise<{ checked: number; completed: number }>;
}

export const roomReplyUpkeep = service<RoomReplyUpkeep>('the replies of rooms');
