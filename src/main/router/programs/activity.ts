import { z } from 'zod';
import * as rooms from '#main/rooms/index.ts';
import { roomActivityCursorSchema, roomActivityFilterSchema } from '#shared/rooms/index.ts';
import { inRoom, inWorkspace } from '../procedure.ts';

const ofProgram = inWorkspace.input(z.object({ id: z.string() }));

/** What the rooms have done, are doing and will do. */
export const activityProcedures = {
  indexSummary: inWorkspace.query(({ input }) =>
    rooms.computeProgramIndex(input.workspaceId, rooms.listWorkspacePrograms(input.workspaceId)),
  ),
  hubStatus: ofProgram.query(({ input }) => rooms.computeHubStatus(input.workspaceId, input.id)),
  hubRecentScans: ofProgram.query(({ input }) => rooms.computeRecentScans(input.workspaceId, input.id)),
  roomActivity: inRoom
    .input(
      z.object({
        filter: roomActivityFilterSchema.default('all'),
        limit: z.int().min(1).max(100).default(25),
        cursor: roomActivityCursorSchema.nullish(),
      }),
    )
    .query(({ input }) => rooms.listRoomActivity(input)),
  upcomingRoomActivity: inRoom.query(({ input }) =>
    rooms.listUpcomingRoomActivity(input.workspaceId, input.programId),
  ),
  roomMoments: inRoom.query(({ input }) => rooms.readRoomMoments(input.workspaceId, input.programId)),
  dismissRoomSourcesCard: ofProgram
    .input(z.object({ problemKey: z.string().min(1) }))
    .mutation(({ input }) => rooms.dismissRoomSourcesCard(input.workspaceId, input.id, input.problemKey)),
  dismissRoomBackgroundCard: ofProgram
    .input(z.object({ stopKey: z.string().min(1) }))
    .mutation(({ input }) => rooms.dismissRoomBackgroundCard(input.workspaceId, input.id, input.stopKey)),
};
