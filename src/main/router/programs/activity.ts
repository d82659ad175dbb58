/*
 * Gives read access to the activity of rooms, from a summary of the whole workspace to the past,
 * recent and upcoming work of one room, and lets two kinds of card be dismissed. For the summary,
 * the workspace's programs are listed first and handed to the computation. `roomActivity` is read
 * in pages: 25 entries unless a limit from 1 to 100 is given, with a cursor that may be absent or
 * null.
 */
import { z } from 'zod';
import * as roomMoments from '#main/rooms/moments/index.ts';
import * as roomSetup from '#main/rooms/setup/index.ts';
import * as roomWorkspace from '#main/rooms/workspace/index.ts';
import { roomActivityCursorSchema, roomActivityFilterSchema } from '#shared/rooms/index.ts';
import { inRoom, inWorkspace } from '../procedure.ts';

/**
 * Here the room comes as `id`, while `inRoom` calls it `programId`; a caller has to use the name
 * that the procedure expects.
 */
const ofProgram = inWorkspace.input(z.object({ id: z.string() }));

/** What the rooms have done, are doing and will do. */
export const activityProcedures = {
  indexSummary: inWorkspace.query(({ input }) =>
    roomWorkspace.computeProgramIndex(input.workspaceId, roomSetup.listWorkspacePrograms(input.workspaceId)),
  ),
  hubStatus: ofProgram.query(({ input }) => roomWorkspace.computeHubStatus(input.workspaceId, input.id)),
  hubRecentScans: ofProgram.query(({ input }) =>
    roomWorkspace.computeRecentScans(input.workspaceId, input.id),
  ),
  roomActivity: inRoom
    .input(
      z.object({
        filter: roomActivityFilterSchema.default('all'),
        limit: z.int().min(1).max(100).default(25),
        cursor: roomActivityCursorSchema.nullish(),
      }),
    )
    .query(({ input }) => roomWorkspace.listRoomActivity(input)),
  upcomingRoomActivity: inRoom.query(({ input }) =>
    roomWorkspace.listUpcomingRoomActivity(input.workspaceId, input.programId),
  ),
  roomMoments: inRoom.query(({ input }) => roomMoments.readRoomMoments(input.workspaceId, input.programId)),
  dismissRoomSourcesCard: ofProgram
    .input(z.object({ problemKey: z.string().min(1) }))
    .mutation(({ input }) =>
      roomMoments.dismissRoomSourcesCard(input.workspaceId, input.id, input.problemKey),
    ),
  dismissRoomBackgroundCard: ofProgram
    .input(z.object({ stopKey: z.string().min(1) }))
    .mutation(({ input }) =>
      roomMoments.dismissRoomBackgroundCard(input.workspaceId, input.id, input.stopKey),
    ),
};
