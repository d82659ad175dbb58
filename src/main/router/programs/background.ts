/*
 * Reads and changes a room's background checks, starts one on request, and lists or cancels the
 * goal tasks and next actions of that room. A cancellation passes the workspace and room along
 * with the item's id.
 */
import { z } from 'zod';
import {
  cancelRoomGoalTask,
  cancelRoomNextAction,
  checkRoomBackground,
  configureRoomBackground,
  getRoomBackground,
  listRoomGoalTasks,
  listRoomNextActions,
} from '#main/rooms/jobs/index.ts';
import { roomBackgroundSettingsSchema, type RoomCheckOutcome } from '#shared/rooms/index.ts';
import { inRoom } from '../procedure.ts';

/** A room's background checks, and the work that they have planned. */
export const backgroundProcedures = {
  roomBackground: inRoom.query(({ input }) => getRoomBackground(input.workspaceId, input.programId)),
  configureRoomBackground: inRoom.input(roomBackgroundSettingsSchema).mutation(({ input }) => {
    // The settings are saved first and then read back, so the answer is the room's background as
    // `getRoomBackground` reports it, not an echo of the input.
    configureRoomBackground(input);
    return getRoomBackground(input.workspaceId, input.programId);
  }),
  checkRoomNow: inRoom.mutation(async ({ input }): Promise<RoomCheckOutcome> => {
    // Awaited, so the caller learns the outcome: `runId` and `skipped` are picked out, and
    // anything else in the result stays behind.
    const { runId, skipped } = await checkRoomBackground({ ...input, now: true });
    return { runId, skipped };
  }),
  roomGoalTasks: inRoom.query(({ input }) => listRoomGoalTasks(input.workspaceId, input.programId)),
  cancelRoomGoalTask: inRoom
    .input(z.object({ taskId: z.string() }))
    .mutation(({ input }) => cancelRoomGoalTask(input.workspaceId, input.programId, input.taskId)),
  roomNextActions: inRoom.query(({ input }) => listRoomNextActions(input.workspaceId, input.programId)),
  cancelRoomNextAction: inRoom
    .input(z.object({ actionId: z.string() }))
    .mutation(({ input }) => cancelRoomNextAction(input.workspaceId, input.programId, input.actionId)),
};
