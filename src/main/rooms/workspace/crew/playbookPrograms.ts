/** Which program a playbook works for. */
import { and, eq } from 'drizzle-orm';
import { getDb, playbooks, readInstalledMap } from '#main/db/index.ts';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import { isProgramPaused } from '../../definitions/charterRow.ts';
import { listAllPrograms, localProgramDefinition, programRow } from '../../definitions/programs.ts';

/** From each playbook or guideline that the program's installed packs made to its pack. */
export function packProvenance(
  workspaceId: string,
  { contributingPackIds }: ProgramDefinition,
  kind: 'playbookIds' | 'guidelineIds' = 'playbookIds',
): Map<string, string> {
  const installed = readInstalledMap(workspaceId);
  // A listed pack that is not installed adds nothing. If two packs list the same id, the later one
  // in `contributingPackIds` wins, as a Map keeps the last value for a key.
  return new Map(
    contributingPackIds.flatMap((packId) =>
      (installed[packId]?.createdEntityIds[kind] ?? []).map((id) => [id, packId] as const),
    ),
  );
}

export function resolveProgramIdForPlaybook(workspaceId: string, playbookId: string): string | null {
  const named = getDb()
    .select({ programId: playbooks.programId })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.id, playbookId)))
    .get()?.programId;
  // The program named on the playbook counts only while it still has a row or a definition here;
  // otherwise the search goes on through the packs, as for a playbook that names none.
  if (named && (programRow(workspaceId, named) ?? localProgramDefinition(workspaceId, named))) return named;

  for (const [packId, { createdEntityIds }] of Object.entries(readInstalledMap(workspaceId))) {
    if (!createdEntityIds.playbookIds.includes(playbookId)) continue;
    // A pack that no program lists does not end the search: the loop goes on to the next pack that
    // made the playbook.
    const program = listAllPrograms(workspaceId).find((one) => one.contributingPackIds.includes(packId));
    if (program) return program.id;
  }
  return null;
}

export function getPausedProgramIdForPlaybook(workspaceId: string, playbookId: string): string | null {
  const programId = resolveProgramIdForPlaybook(workspaceId, playbookId);
  return programId && isProgramPaused(workspaceId, programId) ? programId : null;
}

export function getArchivedProgramIdForPlaybook(workspaceId: string, playbookId: string): string | null {
  const programId = resolveProgramIdForPlaybook(workspaceId, playbookId);
  // A program without a row of its own counts as not archived.
  return programId && programRow(workspaceId, programId)?.status === 'archived' ? programId : null;
}
