import { readInstalledMap } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import { listAllPrograms, servedProgramDefinition } from '../../definitions/programs.ts';

export interface ListedProgram extends ProgramDefinition {
  /** It needs no pack, or one of its packs is installed. */
  installed: boolean;
  installedPackIds: string[];
}

/** The programs that the workspace has or could install. The demo's are shown in place of the others. */
export function listServedPrograms(workspaceId: string): ListedProgram[] {
  const showsDemo = getProgramFlag(workspaceId, 'programs.kelvaneDemo');
  const packs = readInstalledMap(workspaceId);
  return listAllPrograms(workspaceId)
    .filter(({ demo = false }) => demo === showsDemo)
    .map((program) => {
      const installedPackIds = program.contributingPackIds.filter((id) => Object.hasOwn(packs, id));
      const installed = program.contributingPackIds.length === 0 || installedPackIds.length > 0;
      return { ...servedProgramDefinition(workspaceId, program), installed, installedPackIds };
    });
}

export const listInstalledPrograms = (workspaceId: string): ListedProgram[] =>
  listServedPrograms(workspaceId).filter(({ installed }) => installed);
