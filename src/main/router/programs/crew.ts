/*
 * Manages which agents belong to a room's crew and the direct threads that the owner has with
 * single agents. The procedures grow from one shared base that supplies the workspace id, and each
 * further input call adds fields to those already required. Handlers then spread the checked
 * fields into positional arguments.
 */
import { z } from 'zod';
import {
  addAgentToProgramCrew,
  closeDirectThread,
  directAgentMembership,
  getOrCreateDirectAgentSession,
  getProgramMachinery,
  listCrewDirectory,
  listDirectAgentsOutsidePrograms,
  listDirectThreads,
  markDirectThreadViewed,
  removeAgentFromProgramCrew,
} from '#main/rooms/workspace/index.ts';
import { inWorkspace } from '../procedure.ts';

/**
 * Requires workspaceId and agentId together, since a chained input is merged with the earlier one
 * and does not replace it.
 */
const ofAgent = inWorkspace.input(z.object({ agentId: z.string() }));
/**
 * Adding and removing share this input of three ids. The functions take them as workspace,
 * program, agent, which is not the order in which they are added here.
 */
const ofCrewMember = ofAgent.input(z.object({ programId: z.string() }));

/** Who works in the rooms, and the owner's one-to-one chats with them. */
export const crewProcedures = {
  machinery: inWorkspace
    .input(z.object({ programId: z.string() }))
    .query(({ input }) => getProgramMachinery(input.workspaceId, input.programId)),
  crewDirectory: inWorkspace.query(({ input }) => listCrewDirectory(input.workspaceId)),
  addCrewMember: ofCrewMember.mutation(({ input }) =>
    addAgentToProgramCrew(input.workspaceId, input.programId, input.agentId),
  ),
  removeCrewMember: ofCrewMember.mutation(({ input }) =>
    removeAgentFromProgramCrew(input.workspaceId, input.programId, input.agentId),
  ),
  directAgentMembership: ofAgent.query(({ input }) =>
    directAgentMembership(input.workspaceId, input.agentId),
  ),
  directAgentsOutsidePrograms: inWorkspace.query(({ input }) =>
    listDirectAgentsOutsidePrograms(input.workspaceId),
  ),
  directThreads: inWorkspace.query(({ input }) => listDirectThreads(input.workspaceId)),
  getDirectAgentSession: ofAgent.mutation(({ input }) =>
    getOrCreateDirectAgentSession(input.workspaceId, input.agentId),
  ),
  closeDirectThread: ofAgent.mutation(({ input }) => closeDirectThread(input.agentId)),
  markDirectThreadViewed: ofAgent.mutation(({ input }) => markDirectThreadViewed(input.agentId)),
};
