import { z } from 'zod';
import * as rooms from '#main/rooms/index.ts';
import { MAX_SETUP_PROFILE_CHARS } from '#shared/rooms/index.ts';
import { inRoom, inWorkspace } from '../procedure.ts';

const ofCard = inRoom.input(z.object({ itemId: z.string() }));

/** The interview that sets a room up, and the owner's answers on its cards. */
export const interviewProcedures = {
  roomSetupState: inRoom.query(({ input }) =>
    rooms.roomSetupInterviewState(input.workspaceId, input.programId),
  ),
  startRoomSetup: inRoom
    .input(z.object({ said: z.string().max(2000).optional() }))
    .mutation(async ({ input: { workspaceId, programId, said } }) => {
      await rooms.verifyOnlyInbox(workspaceId, programId);
      return rooms.startRoomSetup(workspaceId, programId, said);
    }),
  skipRoomSetup: inRoom.mutation(({ input }) => rooms.skipRoomSetup(input.workspaceId, input.programId)),
  dismissRoomSetupItem: ofCard.mutation(({ input }) =>
    rooms.dismissRoomSetupItem(input.workspaceId, input.programId, input.itemId),
  ),
  completeRoomSetupConnection: ofCard.mutation(({ input }) =>
    rooms.completeRoomSetupConnection(input.workspaceId, input.programId, input.itemId),
  ),
  declineRoomSetupConnection: ofCard.mutation(({ input }) =>
    rooms.declineRoomSetupConnection(input.workspaceId, input.programId, input.itemId),
  ),
  acceptSetupSettingsCard: ofCard
    .input(z.object({ firstPass: z.boolean().optional(), dailyScan: z.boolean().optional() }))
    .mutation(({ input }) =>
      rooms.acceptRoomSetupSettings(input.workspaceId, input.programId, input.itemId, input),
    ),
  draftedRoomJobs: inRoom.query(({ input }) => rooms.listDraftedRoomJobs(input.workspaceId, input.programId)),
  startDraftedRoomJobs: inRoom.mutation(({ input }) =>
    rooms.startDraftedRoomJobs(input.workspaceId, input.programId),
  ),
  startFirstSourceReview: inRoom.mutation(({ input }) => ({
    requestId: rooms.startFirstSourceReview(input.workspaceId, input.programId),
  })),
  companyFactsWaiting: inWorkspace.query(({ input }) => rooms.companyFactsWaiting(input.workspaceId)),
  confirmCompanyFactsCard: ofCard
    .input(
      z.object({
        entityIds: z.array(z.string()),
        profile: z.string().max(MAX_SETUP_PROFILE_CHARS).optional(),
      }),
    )
    .mutation(({ input }) => rooms.confirmCompanyFactsCard(input)),
};
