import { service } from './service.ts';

/** The connections that rooms were set up with. */
export interface RoomBindings {
  /** Makes every room check the connection again before it uses it; `detail` tells the owner why. */
  invalidateProgramRoomSetupBindingsForConnection(connectionId: string, detail: string): void;
  /** Deletes what rooms have copied from a connection that is being removed, inside the caller's transaction. */
  forgetConnectionInRooms(connectionId: string): void;
}

export const roomBindings = service<RoomBindings>('the setup of rooms');
