/** A folder is a row that names its parent's path. Every other row names its folder by the whole path. */
import { and, eq, sql } from 'drizzle-orm';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { deleteArtifactRows, findArtifacts } from './deleteArtifacts.ts';
import { assertFolderName } from './writeArtifacts.ts';

function folderAt(workspaceId: string, path: string) {
  // The empty path is that of every document at the root.
  if (path.trim() === '') throw new ServiceError('BAD_REQUEST', 'Choose a folder first.');
  const { folder, type, name } = artifacts;
  const parents = path.split('/');
  const ownName = parents.pop() ?? '';
  const inWorkspace = eq(artifacts.workspaceId, workspaceId);
  return {
    parents,
    isItsRow: and(
      inWorkspace,
      eq(type, 'folder'),
      eq(name, ownName),
      sql`coalesce(${folder}, '') = ${parents.join('/')}`,
    ),
    // Not LIKE, which ignores case and reads "_" and "%" as patterns.
    isInside: and(inWorkspace, sql`instr(${folder} || '/', ${`${path}/`}) = 1`),
  };
}

/** Answers the new path. */
export function renameFolder(workspaceId: string, oldPath: string, newName: string): string {
  assertFolderName(newName);
  const name = newName.trim();
  const { parents, isItsRow, isInside } = folderAt(workspaceId, oldPath);
  const newPath = [...parents, name].join('/');
  const lastModified = timestamp();
  getDb().transaction((tx) => {
    tx.update(artifacts).set({ name, lastModified }).where(isItsRow).run();
    tx.update(artifacts)
      .set({
        folder: sql`${newPath} || substr(${artifacts.folder}, length(${oldPath}) + 1)`,
        lastModified,
        // No open editor hears of this, so the content time that it holds must stay true.
        contentModifiedAt: sql`coalesce(${artifacts.contentModifiedAt}, ${artifacts.lastModified})`,
      })
      .where(isInside)
      .run();
  });
  return newPath;
}

/** Deletes the folder with all that it holds, and answers how many rows that were. */
export function deleteFolder(workspaceId: string, folderPath: string): number {
  const { isItsRow, isInside } = folderAt(workspaceId, folderPath);
  const inside = findArtifacts(isInside).map((row) => ({
    row,
    objectType: 'artifact' as const,
    details: { cascadedFrom: 'artifact.deleteFolder', folderPath },
  }));
  // Two folders that were given the same name are one, with two rows.
  const own = findArtifacts(isItsRow).map((row) => ({
    row,
    objectType: 'folder' as const,
    details: { folderPath, childCount: inside.length },
  }));
  deleteArtifactRows([...inside, ...own]);
  return inside.length + own.length;
}
