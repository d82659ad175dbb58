import { eq } from 'drizzle-orm';
import { getDb, programs, timestamp } from '#main/db/index.ts';
import type { ProgramFirstRun } from '#shared/rooms/index.ts';
import {
  localStoredProgram,
  parseStoredDefinition,
  programNotFound,
  programRow,
  requireProgram,
} from '../definitions/programs.ts';
import { isProgramSourceReady, listProgramSourceBindings } from '../setup/sources.ts';

/** What the room does when it is simply told to begin, and on what. */
export function getRoomRunSetup(workspaceId: string, programId: string) {
  const { workContract } = requireProgram(workspaceId, programId);
  const saved = localStoredProgram(workspaceId, programId)?.firstRun;
  const source = {
    sourceMode: saved?.sourceMode ?? 'connected',
    sourceText: saved?.sourceText ?? '',
    connectionId: saved?.connectionId,
  };
  if (!workContract) return { task: saved?.originalIntent ?? '', source, sourceReady: true };
  const task = workContract.firstTask.prompt;
  if (source.sourceMode === 'provided') return { task, source, sourceReady: source.sourceText !== '' };
  const { sourceKey } = workContract;
  const binding = listProgramSourceBindings(workspaceId, programId).find(
    (bound) => bound.sourceKey === sourceKey,
  );
  return {
    task,
    source: { ...source, connectionId: binding?.connectionId },
    sourceReady: isProgramSourceReady(workspaceId, programId, sourceKey),
  };
}

/** Only a custom program has a first task that the owner words. */
export function saveRoomRunSetup(workspaceId: string, programId: string, firstRun: ProgramFirstRun): void {
  const row = programRow(workspaceId, programId);
  if (!row) throw programNotFound();
  getDb()
    .update(programs)
    .set({ definitionJson: { ...parseStoredDefinition(row), firstRun }, updatedAt: timestamp() })
    .where(eq(programs.id, row.id))
    .run();
}
