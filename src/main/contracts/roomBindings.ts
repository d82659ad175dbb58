import { service } from './service.ts';

/** The connections that rooms were set up with. */
export interface RoomBindings {
  /** Makes every room check the connection again before it uses it; `detail` tells the owner why. */
  invalidateProgramRoomSetupBindingsForConnection(connectionId: string, detail: string): void;
}

export const roomBindings = service<RoomBindings>('the setup of rooms');
