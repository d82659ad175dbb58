/*
 * Connects this area's functions to the contracts through which other code asks about programs,
 * rooms and materials. One call to `providePrograms` registers every group and hands back a
 * function that withdraws them all. Most entries are passed on as they are. The few written here
 * look the program up on each call, so an answer follows the stored row instead of the state at
 * registration.
 */
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { roomFiles } from '#main/contracts/roomFiles.ts';
import { programRooms } from '#main/contracts/rooms.ts';
import { roomOffers } from '#main/contracts/roomOffers.ts';
import { roomMaterials, roomPrograms } from '#main/contracts/roomTurns.ts';
import { provide } from '#main/contracts/service.ts';
import { renderCharterBlock } from '#main/engine/index.ts';
import { personaForAgent, programOwnsRfpPipeline, type ProgramDefinition } from '#shared/rooms/index.ts';
import { roomAddsVendorsOnApproval } from '../cards/answers/vendorRule.ts';
import { isPackWorkBeyondBudget } from '../jobs/budget/roomBudget.ts';
import { directSessionMaterialRefs } from '../workspace/crew/directThreads.ts';
import {
  getArchivedProgramIdForPlaybook,
  getPausedProgramIdForPlaybook,
  resolveProgramIdForPlaybook,
} from '../workspace/crew/playbookPrograms.ts';
import { renderProgramKnowledge } from '../workspace/knowledgeBlock.ts';
import { addMaterial, materialContextRefs, materialRefsForPlaybook } from '../workspace/materials.ts';
import { boundConnectionIds, getProgramRoomAccessSet, programRoomCanReadEntity } from './accessSet.ts';
import { programModuleTools } from './programModules.ts';
import { listAllPrograms, localProgramDefinition, localStoredProgram } from './programs.ts';
import { programRoomIncludesAgent } from './roomAgents.ts';
import { programForRoomSession } from './roomBinding.ts';

/** What every turn in a room is told. How its work stands changes through the day, and comes with each request. */
const roomBriefing = (workspaceId: string, programId: string, toldIds: readonly string[]): string =>
  [renderCharterBlock(workspaceId, programId), renderProgramKnowledge(workspaceId, programId, toldIds)]
    .filter(Boolean)
    .join('\n\n');

/**
 * An archived custom program counts as absent, because its row makes the lookup return undefined.
 * A built-in one counts as present even if the workspace has no room for it.
 */
const hasProgram = (workspaceId: string, programId: string) =>
  localProgramDefinition(workspaceId, programId) !== undefined;

/** Answers what lower areas ask about programs. Returns what takes that back. */
export function providePrograms(): () => void {
  // Each `provide` gives back its own undo function, and they are collected here for the function
  // returned below.
  const stops = [
    provide(programDirectory, {
      hasProgram,
      // Gives undefined for an unknown or archived program, so the caller must bring its own
      // fallback.
      roomName: (workspaceId, programId) => localProgramDefinition(workspaceId, programId)?.name,
    }),
    provide(roomOffers, {
      // Lists built-in programs first, then active custom ones, whether or not a room exists for
      // them.
      listRoomOffers: (workspaceId) =>
        listAllPrograms(workspaceId).map(({ name, description }) => ({ name, does: description })),
    }),
    provide(programRooms, {
      boundConnectionIds,
      roomAddsVendorsOnApproval,
      getProgramRoomAccessSet,
      programRoomCanReadEntity,
      programModuleTools,
      programOwnsRfpPipeline,
    }),
    provide(roomPrograms, {
      localProgramDefinition,
      programForRoomSession,
      programRoomIncludesAgent,
      // Personas as stored go in beside the definition. They are undefined when the workspace has
      // no active row for the program, as with a plain built-in one.
      personaForAgent: (agent, program: ProgramDefinition, workspaceId) =>
        personaForAgent(agent, program, localStoredProgram(workspaceId, program.id)?.personas),
      programIdForPlaybook: resolveProgramIdForPlaybook,
      // A pause is looked up before an archive, and the budget is asked only when neither holds
      // the playbook.
      isPlaybookOnHold: (workspaceId, playbookId) =>
        Boolean(
          getPausedProgramIdForPlaybook(workspaceId, playbookId) ??
          getArchivedProgramIdForPlaybook(workspaceId, playbookId),
        ) || isPackWorkBeyondBudget(workspaceId, playbookId),
      roomBriefing,
    }),
    provide(roomMaterials, { materialContextRefs, materialRefsForPlaybook, directSessionMaterialRefs }),
    provide(roomFiles, { hasProgram, addDocument: addMaterial }),
  ];
  // Call it before providing again, as the tests do after each case.
  return () => {
    for (const stop of stops) stop();
  };
}
