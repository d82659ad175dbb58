/*
 * Carries the owner's requests into a room and brings back the queue, the conversation and the
 * progress of runs. Submitting goes to the setup code, while the rest is served by the requests
 * code. A run can be read once as a snapshot or followed as a subscription, which passes on the
 * abort signal so that following can end with the client's interest. The conversation comes in
 * pages: no limit means 50 entries, 1 to 100 are accepted, and 0 or 101 is refused.
 */
import { z } from 'zod';
import {
  dismissStoppedRoomRequest,
  followRoomRun,
  getProgramRoomQueueState,
  getRoomRunSetup,
  getRoomRunSnapshot,
  listProgramRoomRequests,
  listRoomConversation,
  listRoomExecutionChoices,
  resolveRoomConversationSource,
  resumeStoppedRoomRequest,
  saveRoomRunSetup,
  stopRoomRequest,
} from '#main/rooms/requests/index.ts';
import { submitOwnerRequest } from '#main/rooms/setup/index.ts';
import {
  programFirstRunSchema,
  roomConversationSourceSchema,
  roomRunInputSchema,
  submitRoomRequestInputSchema,
} from '#shared/rooms/index.ts';
import { inRoom, procedure } from '../procedure.ts';

/**
 * Stopping, resuming and dismissing name the request this way and hand the whole input on as one
 * object. Resuming may add a message and a client id, for which z.guid accepts any id of the usual
 * GUID shape, without the version check of z.uuid.
 */
const ofRequest = inRoom.input(z.object({ requestId: z.string() }));

/** What a room is asked, and what it answers. */
export const requestProcedures = {
  submitRoomRequest: procedure
    .input(submitRoomRequestInputSchema)
    .mutation(({ input }) => submitOwnerRequest(input)),
  roomRequests: inRoom.query(({ input }) => listProgramRoomRequests(input.workspaceId, input.programId)),
  roomQueueState: inRoom.query(({ input }) => getProgramRoomQueueState(input.workspaceId, input.programId)),
  roomExecutionChoices: inRoom.query(({ input }) =>
    listRoomExecutionChoices(input.workspaceId, input.programId),
  ),
  roomConversation: inRoom
    .input(z.object({ limit: z.int().min(1).max(100).default(50), cursor: z.string().nullish() }))
    .query(({ input }) => listRoomConversation(input)),
  roomConversationSource: inRoom
    .input(z.object({ source: roomConversationSourceSchema }))
    .query(({ input }) => resolveRoomConversationSource(input.workspaceId, input.programId, input.source)),
  roomRunSnapshot: procedure.input(roomRunInputSchema).query(({ input }) => getRoomRunSnapshot(input)),
  onRoomRunProgress: procedure
    .input(roomRunInputSchema)
    .subscription(({ input, signal }) => followRoomRun(input, signal)),
  roomRunSetup: inRoom.query(({ input }) => getRoomRunSetup(input.workspaceId, input.programId)),
  saveRoomRunSetup: inRoom
    .input(z.object({ firstRun: programFirstRunSchema }))
    .mutation(({ input }) => saveRoomRunSetup(input.workspaceId, input.programId, input.firstRun)),
  stopRoomRequest: ofRequest.mutation(({ input }) => stopRoomRequest(input)),
  resumeStoppedRoomRequest: ofRequest
    .input(z.object({ message: z.string().optional(), clientRequestId: z.guid().optional() }))
    .mutation(({ input }) => resumeStoppedRoomRequest(input)),
  dismissStoppedRoomRequest: ofRequest.mutation(({ input }) => dismissStoppedRoomRequest(input)),
};
