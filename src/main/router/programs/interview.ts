/*
 * Runs the setup interview of a room, from starting or skipping it to the owner's answers on its
 * cards and the first jobs that come out of it. Apart from the company facts that wait in a
 * workspace, each procedure is tied to one room. Card answers add the item's id to the room's ids.
 * The first source review hands back its result wrapped as requestId.
 */
import { z } from 'zod';
import * as roomDefinitions from '#main/rooms/definitions/index.ts';
import * as roomSetup from '#main/rooms/setup/index.ts';
import { MAX_SETUP_PROFILE_CHARS } from '#shared/rooms/index.ts';
import { inRoom, inWorkspace } from '../procedure.ts';

/**
 * Further inputs merge with this one, so the handlers for settings and company facts can pass on a
 * single object that holds the ids and the answers.
 */
const ofCard = inRoom.input(z.object({ itemId: z.string() }));

/** The interview that sets a room up, and the owner's answers on its cards. */
export const interviewProcedures = {
  roomSetupState: inRoom.query(({ input }) =>
    roomSetup.roomSetupInterviewState(input.workspaceId, input.programId),
  ),
  startRoomSetup: inRoom
    .input(z.object({ said: z.string().max(2000).optional() }))
    .mutation(async ({ input: { workspaceId, programId, said } }) => {
      // Has to finish before the interview starts: when it rejects, startRoomSetup is not called
      // and the caller gets the error.
      await roomDefinitions.verifyOnlyInbox(workspaceId, programId);
      // The owner's opening words are undefined when none were sent, and more than 2000 characters
      // are refused before either step.
      return roomSetup.startRoomSetup(workspaceId, programId, said);
    }),
  skipRoomSetup: inRoom.mutation(({ input }) => roomSetup.skipRoomSetup(input.workspaceId, input.programId)),
  dismissRoomSetupItem: ofCard.mutation(({ input }) =>
    roomSetup.dismissRoomSetupItem(input.workspaceId, input.programId, input.itemId),
  ),
  completeRoomSetupConnection: ofCard.mutation(({ input }) =>
    roomSetup.completeRoomSetupConnection(input.workspaceId, input.programId, input.itemId),
  ),
  declineRoomSetupConnection: ofCard.mutation(({ input }) =>
    roomSetup.declineRoomSetupConnection(input.workspaceId, input.programId, input.itemId),
  ),
  acceptSetupSettingsCard: ofCard
    .input(z.object({ firstPass: z.boolean().optional(), dailyScan: z.boolean().optional() }))
    .mutation(({ input }) =>
      roomSetup.acceptRoomSetupSettings(input.workspaceId, input.programId, input.itemId, input),
    ),
  draftedRoomJobs: inRoom.query(({ input }) =>
    roomSetup.listDraftedRoomJobs(input.workspaceId, input.programId),
  ),
  startDraftedRoomJobs: inRoom.mutation(({ input }) =>
    roomSetup.startDraftedRoomJobs(input.workspaceId, input.programId),
  ),
  startFirstSourceReview: inRoom.mutation(({ input }) => ({
    requestId: roomSetup.startFirstSourceReview(input.workspaceId, input.programId),
  })),
  companyFactsWaiting: inWorkspace.query(({ input }) => roomSetup.companyFactsWaiting(input.workspaceId)),
  confirmCompanyFactsCard: ofCard
    .input(
      z.object({
        entityIds: z.array(z.string()),
        profile: z.string().max(MAX_SETUP_PROFILE_CHARS).optional(),
      }),
    )
    .mutation(({ input }) => roomSetup.confirmCompanyFactsCard(input)),
};
