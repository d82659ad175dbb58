import { z } from 'zod';

/** Written by the server when it prepares a run for one card of a room. */
export const roomWorkBindingSchema = z.looseObject({
  role: z.string(),
  roomId: z.string(),
  roomItemId: z.string(),
  ownerAgentId: z.string(),
});
export type RoomWorkBinding = z.infer<typeof roomWorkBindingSchema>;
