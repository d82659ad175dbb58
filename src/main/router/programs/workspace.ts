/*
 * Checks what the client sends about a program's room and hands it to the room modules, which do
 * the work and whose results mostly go back as they are. The input builders stack: inWorkspace
 * asks for a workspace, ofRoom adds a program, and ofMaterial and ofSource add one more key, so a
 * handler sees the merged fields of its whole chain. Reads are queries and changes are mutations,
 * and nothing is kept here between calls. Limits on text length come from the shared room
 * constants, so both sides can use the same numbers.
 */
import { z } from 'zod';
import * as roomArtifacts from '#main/rooms/artifacts/index.ts';
import * as roomDefinitions from '#main/rooms/definitions/index.ts';
import * as roomJobs from '#main/rooms/jobs/index.ts';
import * as roomSetup from '#main/rooms/setup/index.ts';
import * as roomWorkspace from '#main/rooms/workspace/index.ts';
import {
  CHARTER_GOAL_MAX,
  CHARTER_GUARDRAILS_MAX,
  KNOWLEDGE_SUMMARY_MAX,
  roomSourceRefSchema,
} from '#shared/rooms/index.ts';
import { procedure } from '../procedure.ts';

/**
 * Checks only that the id is a string, not that such a workspace exists. Procedures that can do
 * without a program, such as verifyEmailSource, build on this one directly.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));
/**
 * The program id is required here. verifyEmailSource takes it as optional and therefore cannot
 * build on this.
 */
const ofRoom = inWorkspace.input(z.object({ programId: z.string() }));
/**
 * Serves keeping and removing a material in one room. roomsKeepingMaterial asks across rooms, so
 * it takes the artifact id without a program.
 */
const ofMaterial = ofRoom.input(z.object({ artifactId: z.string() }));
/**
 * Names a source under the key ref, for reading it and for pinning it. saveRoomKnowledge checks
 * the same schema under the key source and so starts from ofRoom instead.
 */
const ofSource = ofRoom.input(z.object({ ref: roomSourceRefSchema }));
/**
 * A whole number from 0 up: 0 and 3 pass, -1 and 1.5 are refused. Removing knowledge demands it,
 * while saving may leave it out, and then undefined is passed on as the expected revision.
 */
const revision = z.int().min(0);

/** Opening a room, its charter, what it keeps, and taking it away. */
export const workspaceProcedures = {
  getRoomSession: ofRoom.mutation(({ input: { workspaceId, programId } }) => {
    // Comes before the binding is started, so if this throws, bindPackSources is not called at
    // all.
    const session = roomDefinitions.getRoomSession(workspaceId, programId);
    // The room opens at once; an account may take seconds to answer.
    void roomSetup.bindPackSources(workspaceId, programId);
    // The answer does not wait for the binding, so a client must not take it as a sign that the
    // sources are already bound.
    return session;
  }),
  getCharter: ofRoom.query(({ input }) =>
    roomDefinitions.getProgramCharter(input.workspaceId, input.programId),
  ),
  upsertCharter: ofRoom
    .input(
      z.object({
        goalText: z.string().max(CHARTER_GOAL_MAX),
        guardrailsText: z.string().max(CHARTER_GUARDRAILS_MAX),
      }),
    )
    .mutation(({ input }) => roomDefinitions.saveProgramCharterAsOwner(input)),
  setProgramPaused: ofRoom
    .input(z.object({ paused: z.boolean() }))
    .mutation(({ input }) => roomJobs.pauseRoom(input.workspaceId, input.programId, input.paused)),
  verifyEmailSource: inWorkspace
    .input(
      z.object({
        connectionId: z.string(),
        programId: z.string().optional(),
        sourceKey: z.string().min(1).optional(),
      }),
    )
    .mutation(({ input }) => roomDefinitions.verifyEmailSource(input)),

  roomExtras: ofRoom.query(({ input }) => roomWorkspace.readRoomExtras(input.workspaceId, input.programId)),
  addStandingRule: ofRoom
    .input(z.object({ text: z.string() }))
    .mutation(
      ({ input }) => roomWorkspace.addStandingRule(input.workspaceId, input.programId, input.text).rule,
    ),
  addMaterial: ofMaterial.mutation(({ input }) =>
    roomSetup.keepRoomMaterial(input.workspaceId, input.programId, input.artifactId),
  ),
  removeMaterial: ofMaterial.mutation(({ input }) =>
    roomWorkspace.removeMaterial(input.workspaceId, input.programId, input.artifactId),
  ),
  roomsKeepingMaterial: inWorkspace.input(z.object({ artifactId: z.string() })).query(({ input }) => ({
    programIds: roomWorkspace.roomsKeepingMaterial(input.workspaceId, input.artifactId),
  })),

  roomOutputs: ofRoom
    .input(z.object({ cursor: z.object({ updatedAt: z.string(), id: z.string() }).nullish() }))
    .query(({ input }) => roomArtifacts.listRoomArtifacts(input)),
  wallObject: ofSource.query(({ input }) =>
    roomWorkspace.readProgramSource(input.workspaceId, input.programId, input.ref),
  ),
  pinWallTab: ofSource
    .input(z.object({ title: z.string().trim().min(1) }))
    .mutation(({ input }) =>
      roomWorkspace.pinWallTab(input.workspaceId, input.programId, input.ref, input.title),
    ),
  unpinWallTab: ofRoom
    .input(z.object({ id: z.string() }))
    .mutation(({ input }) => roomWorkspace.unpinWallTab(input.workspaceId, input.programId, input.id)),

  roomKnowledge: ofRoom.query(({ input }) =>
    roomWorkspace.listProgramKnowledge(input.workspaceId, input.programId),
  ),
  saveRoomKnowledge: ofRoom
    .input(
      z.object({
        source: roomSourceRefSchema,
        summary: z
          .string()
          .trim()
          .min(1, 'Write what the room should remember first.')
          .max(KNOWLEDGE_SUMMARY_MAX),
        expectedRevision: revision.optional(),
      }),
    )
    .mutation(({ input: { workspaceId, programId, source, summary, expectedRevision } }) =>
      roomWorkspace.saveProgramKnowledge(workspaceId, programId, source, summary, expectedRevision),
    ),
  removeRoomKnowledge: ofRoom
    .input(z.object({ id: z.string(), expectedRevision: revision }))
    .mutation(({ input }) =>
      roomWorkspace.removeProgramKnowledge(
        input.workspaceId,
        input.programId,
        input.id,
        input.expectedRevision,
      ),
    ),

  roomInventory: ofRoom.query(({ input }) =>
    roomDefinitions.inventoryProgramRoom(input.workspaceId, input.programId),
  ),
  resetRoom: ofRoom
    .input(z.object({ cancelActive: z.boolean().default(false) }))
    .mutation(({ input }) => roomDefinitions.resetProgramRoom(input.workspaceId, input.programId, input)),
  removeRoom: ofRoom.mutation(({ input }) =>
    roomDefinitions.removeProgramRoom(input.workspaceId, input.programId),
  ),
};
