import { eq } from 'drizzle-orm';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { provide } from '#main/contracts/service.ts';
import { programRoomRequests } from '#main/db/index.ts';
import { personaForAgent, programOwnsRfpPipeline, roomInputsOf } from '#shared/rooms/index.ts';
import type { Persona, ProgramDefinition } from '#shared/rooms/index.ts';
import { roomAddsVendorsOnApproval } from '../cards/answers/vendorRule.ts';
import {
  boundConnectionIds,
  getProgramRoomAccessSet,
  programRoomCanReadEntity,
} from '../definitions/accessSet.ts';
import { programModuleTools } from '../definitions/programModules.ts';
import { listAllPrograms, localProgramDefinition, localStoredProgram } from '../definitions/programs.ts';
import { renderCharterBlock } from '../definitions/renderCharterBlock.ts';
import { programRoomIncludesAgent } from '../definitions/roomAgents.ts';
import { listRoomRows, programForRoomSession, roomRowById } from '../definitions/roomBinding.ts';
import { isPackWorkBeyondBudget } from '../jobs/budget/roomBudget.ts';
import { responsibilityForRun } from '../jobs/jobRows.ts';
import { listRoomWorkflows, listWebAccessProposals } from '../jobs/webAccessProposals.ts';
import { validateProgramRoomExecutionScope } from '../requests/executionScope.ts';
import { findRequest, readRequests } from '../requests/requestRows.ts';
import { isProcessingFor, processingProgramWorkSessionForRun } from '../reviews/sessionStore.ts';
import { enforceProgramWorkSourceLimit } from '../setup/sourceLimit.ts';
import { directSessionHomeTitles, directSessionMaterialRefs } from '../workspace/crew/directThreads.ts';
import {
  getArchivedProgramIdForPlaybook,
  getPausedProgramIdForPlaybook,
  resolveProgramIdForPlaybook,
} from '../workspace/crew/playbookPrograms.ts';
import { readExtras, type StandingRule } from '../workspace/extrasRecord.ts';
import { renderProgramKnowledge } from '../workspace/knowledgeBlock.ts';
import { addMaterial, materialContextRefs, materialRefsForPlaybook } from '../workspace/materials.ts';
import { findRule } from '../workspace/standingRules.ts';

/** What is stored of programs and their rooms, for the areas that agents work in. */

/** The rooms in which agents work on the owner's programs. */
export const programRooms = {
  boundConnectionIds,
  roomAddsVendorsOnApproval,
  getProgramRoomAccessSet,
  programRoomCanReadEntity,
  programModuleTools,
  programOwnsRfpPipeline,
};

export const roomPrograms = {
  localProgramDefinition,
  programForRoomSession,
  programRoomIncludesAgent,
  /** The face that the agent plays. */
  personaForAgent: (
    agent: { id: string; name: string },
    program: ProgramDefinition,
    workspaceId: string,
  ): Persona | undefined =>
    personaForAgent(agent, program, localStoredProgram(workspaceId, program.id)?.personas),
  programIdForPlaybook: resolveProgramIdForPlaybook,
  /** Whether the playbook belongs to a program that is paused or archived. */
  isPlaybookOnHold: (workspaceId: string, playbookId: string): boolean =>
    Boolean(
      getPausedProgramIdForPlaybook(workspaceId, playbookId) ??
      getArchivedProgramIdForPlaybook(workspaceId, playbookId),
    ) || isPackWorkBeyondBudget(workspaceId, playbookId),
  /**
   * What every turn in a room is told. How its work stands changes through the day, and comes with each request.
   * `toldIds`: documents that stand in the prompt already.
   */
  roomBriefing: (workspaceId: string, programId: string, toldIds: readonly string[]): string =>
    [renderCharterBlock(workspaceId, programId), renderProgramKnowledge(workspaceId, programId, toldIds)]
      .filter(Boolean)
      .join('\n\n'),
  /** Those that still stand in the room's guideline, where the owner may have deleted some. */
  standingRules: (workspaceId: string, programId: string): StandingRule[] =>
    readExtras(workspaceId, programId).standingRules.filter(
      ({ text }) => findRule(workspaceId, programId, text) !== undefined,
    ),
};

/** Rooms that look after something for good, in the workspace already or ready to be added. */
export const listRoomOffers = (workspaceId: string): { name: string; does: string }[] =>
  listAllPrograms(workspaceId).map(({ name, description }) => ({ name, does: description }));

/** The files that programs keep for their rooms. */
export const roomMaterials = {
  materialContextRefs,
  materialRefsForPlaybook,
  directSessionMaterialRefs,
  addDocument: addMaterial,
};

/** Chats that belong to the rooms of programs. */
export const roomChats = {
  /** Null when the room of the workspace has no such request. */
  findRequest: (workspaceId: string, roomId: string, requestId: string) =>
    findRequest(workspaceId, roomId, requestId) ?? null,
  /** The chats that the workspace's rooms hold their conversations in. */
  roomSessionIds: (workspaceId: string): ReadonlySet<string> =>
    new Set(listRoomRows(workspaceId).map(({ sessionId }) => sessionId)),
  directSessionHomeTitles,
};

export const roomWorkflows = {
  listRoomWorkflows,
  listWebAccessProposals,
  /** The workflow that a run carries out. */
  responsibilityOfRun: responsibilityForRun,
};

/** How a room goes through its sources: a limited number of items at a time, in sessions. */
export const roomSources = {
  enforceProgramWorkSourceLimit,
  isProcessingFor,
  processingProgramWorkSessionForRun,
};

/** What decisions about outside actions of a room rest on. */
export const roomAuthority = {
  validateProgramRoomExecutionScope,
  hasRoom: (workspaceId: string, roomId: string): boolean => roomRowById(workspaceId, roomId) !== undefined,
  /** Who made the card button that the request was started with: "generator", "catalog" and the like. */
  cardActionOrigin(workspaceId: string, requestId: string): string | null {
    const [found] = readRequests(eq(programRoomRequests.id, requestId));
    return (found?.run.workspaceId === workspaceId && roomInputsOf(found.run).roomCardAction?.origin) || null;
  },
};

/** Answers what lower areas ask about programs. Returns what takes that back. */
export const providePrograms = (): (() => void) =>
  provide(programDirectory, {
    hasProgram: (workspaceId, programId) => localProgramDefinition(workspaceId, programId) !== undefined,
    roomName: (workspaceId, programId) => localProgramDefinition(workspaceId, programId)?.name,
  });
