import { and, eq, sql, type SQL } from 'drizzle-orm';
import { getDb, perConnection, programs } from '#main/db/index.ts';
import { getProgramFlag, keptUntilWrite, ServiceError } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  toProgramDefinition,
  withOneFace,
  type ProgramDefinition,
  type StoredProgramDefinition,
} from '#shared/rooms/index.ts';
import { PROGRAMS } from './builtInPrograms.ts';

/** Custom programs are read from their rows: no list in memory can outlive a write or be another workspace's. */

export type ProgramRow = typeof programs.$inferSelect;

export const programNotFound = () => new ServiceError('NOT_FOUND', 'Program not found in this workspace');

const programRows = keptUntilWrite<ProgramRow | undefined>();
const findProgram = perConnection((db) =>
  db
    .select()
    .from(programs)
    .where(
      and(eq(programs.workspaceId, sql.placeholder('workspaceId')), eq(programs.id, sql.placeholder('id'))),
    )
    .prepare(),
);

/** Of any status. Shared: never change it. */
export const programRow = (workspaceId: string, programId: string): ProgramRow | undefined =>
  programRows([workspaceId, programId], () => findProgram().get({ workspaceId, id: programId }));

/** A damaged definition is made whole from its row, so that the room still opens and can be removed. */
export function parseStoredDefinition(row: ProgramRow): StoredProgramDefinition {
  const stored: Partial<StoredProgramDefinition> = row.definitionJson;
  return {
    ...stored,
    id: row.id,
    name: stored.name ?? row.name,
    roomHandle: stored.roomHandle ?? row.roomHandle,
    description: stored.description ?? '',
    usesCompanyState: stored.usesCompanyState === true,
    personas: Array.isArray(stored.personas) ? stored.personas.filter((persona) => isRecord(persona)) : [],
  };
}

/** The definition of an active custom program, as it is stored. */
export function localStoredProgram(
  workspaceId: string,
  programId: string,
): StoredProgramDefinition | undefined {
  const row = programRow(workspaceId, programId);
  return row?.status === 'active' ? parseStoredDefinition(row) : undefined;
}

/** Every definition that leaves for a workspace passes through here. */
export const servedProgramDefinition = (
  workspaceId: string,
  definition: ProgramDefinition,
): ProgramDefinition =>
  definition.room?.oneFace && getProgramFlag(workspaceId, 'programs.oneTeammate')
    ? withOneFace(definition)
    : definition;

const builtIn = (programId: string) => PROGRAMS.find(({ id }) => id === programId);
const definitionOf = (row: ProgramRow) => toProgramDefinition(parseStoredDefinition(row));

/** The program as the workspace sees it. Its own row hides a built-in program of that id, also when archived. */
export function localProgramDefinition(
  workspaceId: string,
  programId: string,
): ProgramDefinition | undefined {
  const row = programRow(workspaceId, programId);
  if (row && row.status !== 'active') return undefined;
  const definition = row ? definitionOf(row) : builtIn(programId);
  return definition && servedProgramDefinition(workspaceId, definition);
}

/** For whatever changes a program: says why it cannot be changed. */
export function requireProgram(workspaceId: string, programId: string): ProgramDefinition {
  const program = localProgramDefinition(workspaceId, programId);
  if (program) return program;
  throw programRow(workspaceId, programId)
    ? new ServiceError('PRECONDITION_FAILED', 'This program is archived — unarchive it first.')
    : new ServiceError('NOT_FOUND', `unknown program: ${programId}`);
}

const customPrograms = (where: SQL): ProgramDefinition[] =>
  getDb()
    .select()
    .from(programs)
    .where(and(where, eq(programs.status, 'active')))
    .orderBy(programs.createdAt)
    .all()
    .filter(({ workspaceId }) => getProgramFlag(workspaceId, 'programs.customPrograms'))
    .map(definitionOf);

/** The built-in programs, then the workspace's active custom ones; not yet served. */
export const listAllPrograms = (workspaceId: string): ProgramDefinition[] => [
  ...PROGRAMS,
  ...customPrograms(eq(programs.workspaceId, workspaceId)),
];

/** For a caller without a workspace. With one, ask `localProgramDefinition`. */
export const getProgramDefinition = (programId: string): ProgramDefinition | undefined =>
  builtIn(programId) ?? customPrograms(eq(programs.id, programId))[0];
