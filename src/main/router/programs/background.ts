import { z } from 'zod';
import {
  cancelRoomGoalTask,
  cancelRoomNextAction,
  checkRoomBackground,
  configureRoomBackground,
  getRoomBackground,
  listRoomGoalTasks,
  listRoomNextActions,
} from '#main/rooms/index.ts';
import { roomBackgroundSettingsSchema, type RoomCheckOutcome } from '#shared/rooms/index.ts';
import { serviceProcedure } from '../serviceProcedure.ts';

const ofRoom = serviceProcedure.input(z.object({ workspaceId: z.string(), programId: z.string() }));

/** A room's background checks, and the work that they have planned. */
export const backgroundProcedures = {
  roomBackground: ofRoom.query(({ input }) => getRoomBackground(input.workspaceId, input.programId)),
  configureRoomBackground: ofRoom.input(roomBackgroundSettingsSchema).mutation(({ input }) => {
    configureRoomBackground(input);
    return getRoomBackground(input.workspaceId, input.programId);
  }),
  checkRoomNow: ofRoom.mutation(async ({ input }): Promise<RoomCheckOutcome> => {
    const { runId, skipped } = await checkRoomBackground({ ...input, now: true });
    return { runId, skipped };
  }),
  roomGoalTasks: ofRoom.query(({ input }) => listRoomGoalTasks(input.workspaceId, input.programId)),
  cancelRoomGoalTask: ofRoom
    .input(z.object({ taskId: z.string() }))
    .mutation(({ input }) => cancelRoomGoalTask(input.workspaceId, input.programId, input.taskId)),
  roomNextActions: ofRoom.query(({ input }) => listRoomNextActions(input.workspaceId, input.programId)),
  cancelRoomNextAction: ofRoom
    .input(z.object({ actionId: z.string() }))
    .mutation(({ input }) => cancelRoomNextAction(input.workspaceId, input.programId, input.actionId)),
};
