/*
 * Shows and changes a room's jobs and responsibilities, and attaches the documents that they use.
 * Three small bases add a job, responsibility or document id to the room's ids. Job handovers and
 * added services also record an actor, which is set in this process and is not asked of the
 * caller.
 */
import { z } from 'zod';
import * as roomJobs from '#main/rooms/jobs/index.ts';
import * as roomSetup from '#main/rooms/setup/index.ts';
import * as roomWorkspace from '#main/rooms/workspace/index.ts';
import { inRoom } from '../procedure.ts';

/**
 * A schedule must be sent even when it is null, since nullable does not mean optional. In a
 * handover the actor is spread in last, so it wins over any input field of that name.
 */
const ofJob = inRoom.input(z.object({ jobId: z.string() }));
/**
 * Reactivation nests two calls: the inner one runs first and its result is what the activation is
 * finished with. If the inner one throws, the finishing step does not run.
 */
const ofResponsibility = inRoom.input(z.object({ responsibilityId: z.string() }));
/**
 * Attaching also needs a usage, either 'instruction' or 'context'; detaching needs no more than
 * these ids.
 */
const ofDoc = inRoom.input(z.object({ docId: z.string() }));

/** Whoever calls from the window. */
const actor = { kind: 'local_user', accountId: null } as const;

/** A room's standing jobs, and the documents that it works from. */
export const jobProcedures = {
  roomResponsibilities: inRoom.query(({ input }) =>
    roomJobs.listProgramRoomResponsibilities(input.workspaceId, input.programId),
  ),
  roomJobRecord: ofJob.query(({ input }) =>
    roomJobs.roomJobRecord(input.workspaceId, input.programId, input.jobId),
  ),
  setRoomResponsibilityPaused: ofResponsibility
    .input(z.object({ paused: z.boolean() }))
    .mutation(({ input: { workspaceId, programId, responsibilityId, paused } }) => {
      // Goes first so that the list below already shows the change; a throw here skips the list.
      roomJobs.setProgramRoomResponsibilityPaused(workspaceId, programId, responsibilityId, paused);
      // The caller gets the whole list back, not just the responsibility that was switched.
      return roomJobs.listProgramRoomResponsibilities(workspaceId, programId);
    }),
  reactivateRoomResponsibility: ofResponsibility.mutation(
    ({ input: { workspaceId, programId, responsibilityId } }) =>
      roomSetup.finishRoomResponsibilityActivation(
        workspaceId,
        programId,
        roomJobs.reactivateRoomResponsibility(workspaceId, programId, responsibilityId),
      ),
  ),
  answerWorkflowWebAccess: ofResponsibility
    .input(z.object({ decision: z.enum(['grant', 'decline']) }))
    .mutation(({ input }) => roomJobs.answerWorkflowWebAccess(input)),
  setRoomJobSchedule: ofJob
    .input(z.object({ schedule: z.string().nullable() }))
    .mutation(({ input }) =>
      roomJobs.setRoomJobSchedule(input.workspaceId, input.programId, input.jobId, input.schedule),
    ),
  handOverRoomJob: ofJob
    .input(z.object({ agentId: z.string() }))
    .mutation(({ input }) => roomWorkspace.handOverRoomJob({ ...input, actor })),
  addRoomService: inRoom
    .input(z.object({ jobId: z.string().optional(), integrationId: z.string(), connectionId: z.string() }))
    .mutation(({ input }) => roomWorkspace.addRoomService({ ...input, actor })),

  roomDocs: inRoom.query(({ input }) => roomWorkspace.listRoomDocs(input.workspaceId, input.programId)),
  roomDocCandidates: inRoom
    .input(z.object({ query: z.string().optional() }))
    .query(({ input }) => roomWorkspace.roomDocCandidates(input.workspaceId, input.programId, input.query)),
  attachRoomDoc: ofDoc
    .input(z.object({ usage: z.enum(['instruction', 'context']), addedVia: z.string().max(40).optional() }))
    .mutation(({ input }) =>
      roomWorkspace.attachRoomDoc(
        input.workspaceId,
        input.programId,
        input.docId,
        input.usage,
        input.addedVia,
      ),
    ),
  detachRoomDoc: ofDoc.mutation(({ input }) =>
    roomWorkspace.detachRoomDoc(input.workspaceId, input.programId, input.docId),
  ),
};
