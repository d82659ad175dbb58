/*
 * Works out what a room starts with when it gets no further instructions: the task, its source,
 * whether that source is ready and whether the room has worked before. The program's work contract
 * decides the path: without one the owner's saved intent is the task, with one the contract's
 * prompt is. saveRoomRunSetup writes the owner's choices into the stored definition.
 */
import { and, eq, ne } from 'drizzle-orm';
import {
  getDb,
  programRoomRequests as requests,
  programs,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import type { ProgramFirstRun } from '#shared/rooms/index.ts';
import {
  localStoredProgram,
  parseStoredDefinition,
  programNotFound,
  programRow,
  requireProgram,
} from '../definitions/programs.ts';
import { roomRow } from '../definitions/roomBinding.ts';
import { isProgramSourceReady, listProgramSourceBindings } from '../setup/sources.ts';

/** Whatever the room has prepared on its own in between does not count. */
function hasWorked(workspaceId: string, programId: string): boolean {
  const room = roomRow(workspaceId, programId);
  return (
    room !== undefined &&
    getDb()
      .select({ id: requests.id })
      .from(requests)
      .innerJoin(runs, eq(runs.id, requests.runId))
      .where(
        and(
          eq(requests.roomId, room.id),
          eq(requests.kind, 'finite_preparation'),
          eq(runs.status, 'completed'),
          ne(runs.triggerKind, 'room_background'),
        ),
      )
      .limit(1)
      .get() !== undefined
  );
}

/** What the room does when it is simply told to begin, and on what. */
export function getRoomRunSetup(workspaceId: string, programId: string) {
  const { workContract } = requireProgram(workspaceId, programId);
  const saved = localStoredProgram(workspaceId, programId)?.firstRun;
  const source = {
    sourceMode: saved?.sourceMode ?? 'connected',
    sourceText: saved?.sourceText ?? '',
    connectionId: saved?.connectionId,
  };
  // Without a contract the source always counts as ready, and an intent that was never saved gives
  // an empty task.
  if (!workContract) {
    const hasRun = hasWorked(workspaceId, programId);
    return { task: saved?.originalIntent ?? '', source, sourceReady: true, hasRun };
  }
  const task = workContract.firstTask.prompt;
  // Provided text is ready as soon as it is not empty: mode 'provided' with '' gives sourceReady
  // false. No binding is looked up.
  if (source.sourceMode === 'provided')
    return { task, source, sourceReady: source.sourceText !== '', hasRun: false };
  const { sourceKey } = workContract;
  const binding = listProgramSourceBindings(workspaceId, programId).find(
    (bound) => bound.sourceKey === sourceKey,
  );
  // The bound connection replaces the saved one, even when nothing is bound and the id becomes
  // undefined.
  return {
    task,
    source: { ...source, connectionId: binding?.connectionId },
    sourceReady: isProgramSourceReady(workspaceId, programId, sourceKey),
    // A source is reviewed again and again.
    hasRun: false,
  };
}

/** Only a custom program has a first task that the owner words. */
export function saveRoomRunSetup(workspaceId: string, programId: string, firstRun: ProgramFirstRun): void {
  const row = programRow(workspaceId, programId);
  if (!row) throw programNotFound();
  // The rest of the definition is kept, but firstRun is replaced as a whole: a field missing from
  // the new value is not carried over from the old.
  getDb()
    .update(programs)
    .set({ definitionJson: { ...parseStoredDefinition(row), firstRun }, updatedAt: timestamp() })
    .where(eq(programs.id, row.id))
    .run();
}
