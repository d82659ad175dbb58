import type { ProgramDefinition, StoredProgramDefinition } from '#shared/rooms/index.ts';
import {
  localProgramDefinition,
  parseStoredDefinition,
  programNotFound,
  programRow,
} from '../definitions/programs.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';

function storedFormOf(program: ProgramDefinition | undefined): StoredProgramDefinition {
  if (!program) throw programNotFound();
  const { id, name, roomHandle, description, usesCompanyState, workContract } = program;
  const personas = program.personas.map(({ attribution, ...face }) => ({
    ...face,
    agentTemplateNames: attribution.agentTemplateNames,
  }));
  return { id, name, roomHandle, description, usesCompanyState, personas, workContract, savedKnowledge: [] };
}

/** A program in its stored form, with its row if it is a custom one, and its chat once the room was opened. */
export function readStoredRoom(workspaceId: string, programId: string) {
  const room = resolveProgramRoom(workspaceId, programId);
  const row = programRow(workspaceId, programId);
  const definition = row
    ? parseStoredDefinition(row)
    : storedFormOf(localProgramDefinition(workspaceId, programId));
  return { row, definition, identity: room?.identity, session: room?.session };
}
