/*
 * Lists the programs and ready-made packs a workspace may see, and archives or restores its stored
 * programs. Two workspace flags steer the results: one opens custom programs, the other reveals
 * hidden packs. The listings filter what the program directory and pack catalog return, while the
 * archive functions work directly on the programs table.
 */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, programs, timestamp } from '#main/db/index.ts';
import { getProgramFlag, ServiceError } from '#main/lib/index.ts';
import { cardPack, getSolutionPack, matchSolutionPacksByMission, packCard } from '#shared/packs/catalog.ts';
import { localStoredProgram, parseStoredDefinition } from '../../definitions/programs.ts';
import { listServedPrograms, type ListedProgram } from '../../workspace/crew/installedPrograms.ts';

export function requireCustomPrograms(workspaceId: string): void {
  if (getProgramFlag(workspaceId, 'programs.customPrograms')) return;
  throw new ServiceError('PRECONDITION_FAILED', 'Custom programs are not enabled');
}

/** A room that is installed keeps working when its pack is hidden. */
export function listWorkspacePrograms(workspaceId: string): ListedProgram[] {
  const showsHidden = getProgramFlag(workspaceId, 'programs.hiddenPacks');
  // One contributing pack that is not hidden is enough to show a program, and a pack id the
  // catalog does not know counts as not hidden. A program that is not installed and has no
  // contributing packs stays out unless hidden packs are shown.
  return listServedPrograms(workspaceId).filter(
    ({ installed, contributingPackIds }) =>
      showsHidden || installed || contributingPackIds.some((id) => !getSolutionPack(id)?.hidden),
  );
}

/**
 * Applies no filter for hidden packs, so a program that the list leaves out can still be opened by
 * its id. The two extra fields are null when there is no stored definition.
 */
export function getWorkspaceProgram(workspaceId: string, programId: string) {
  const program = listServedPrograms(workspaceId).find(({ id }) => id === programId);
  if (!program) return null;
  const { firstWorkflowIntent = null, firstRun = null } = localStoredProgram(workspaceId, programId) ?? {};
  return { ...program, firstWorkflowIntent, firstRun };
}

export function listArchivedPrograms(workspaceId: string) {
  // With the flag off the archive is simply empty, whereas requireCustomPrograms throws.
  if (!getProgramFlag(workspaceId, 'programs.customPrograms')) return [];
  return getDb()
    .select()
    .from(programs)
    .where(and(eq(programs.workspaceId, workspaceId), eq(programs.status, 'archived')))
    .orderBy(desc(programs.updatedAt))
    .all()
    .map((row) => {
      // The archive date is the row's last update, which setStoredProgramStatus stamps when it
      // changes the status.
      const { id, name, roomHandle, updatedAt } = row;
      return {
        id,
        name,
        roomHandle,
        description: parseStoredDefinition(row).description,
        archivedAt: updatedAt,
      };
    });
}

export function setStoredProgramStatus(
  workspaceId: string,
  programId: string,
  status: 'active' | 'archived',
) {
  // The workspace is part of the condition, so a program of another workspace gives the same
  // NOT_FOUND as an unknown id. Setting the status a program already has succeeds and renews its
  // updatedAt.
  const { changes } = getDb()
    .update(programs)
    .set({ status, updatedAt: timestamp() })
    .where(and(eq(programs.workspaceId, workspaceId), eq(programs.id, programId)))
    .run();
  if (changes === 0) throw new ServiceError('NOT_FOUND', `unknown custom program: ${programId}`);
  return { programId, status };
}

/** The ready-made rooms that a description points at, as the picker shows them. */
export function listablePackMatches(workspaceId: string, intent: string) {
  const showsHidden = getProgramFlag(workspaceId, 'programs.hiddenPacks');
  // Matches that lead to the same card pack collapse into one, in the order of the matches. The
  // hidden flag is read from the card pack, not from the pack that matched.
  return [...new Set(matchSolutionPacksByMission(intent).map(cardPack))]
    .filter(({ hidden }) => showsHidden || !hidden)
    .map((pack) => ({ id: pack.id, ...packCard(pack) }));
}
