import { eq, like } from 'drizzle-orm';
import { setImmediate } from 'node:timers/promises';
import {
  appSettings,
  artifacts,
  deleteAppSetting,
  getDb,
  getSqlite,
  setAppSetting,
  timestamp,
} from '#main/db/index.ts';
import { cleanupSlideThumbnailCache } from '#main/documents/index.ts';
import { deleteStoredFile } from '#main/files/index.ts';
import { createLogger } from '#main/log/index.ts';
import { deletedRows, type DeletedRows } from './deletedRows.ts';
import { removeProjectFolder } from './projectFolder.ts';

const log = createLogger('projects');

const UNFINISHED_PREFIX = 'projectDeletion:';

/**
 * After this the rest of the application gets its turn. Much shorter pieces take much longer together: each
 * writes the same pages of the indexes again.
 */
const PIECE_MS = 50;
/** Rows between two looks at the clock. Many more can hang from each. */
const ROWS_AT_ONCE = 50;

/** Joins the caller's transaction: from its commit on, `finishDeletion` is due for the project. */
export const markDeleted = (projectId: string): void =>
  setAppSetting(UNFINISHED_PREFIX + projectId, timestamp());

/** Removes what a deleted project leaves: its files, its rows and its folder. The rest of the application goes on meanwhile. */
export async function finishDeletion(projectId: string): Promise<void> {
  // First, since only the rows know which of the managed files are the project's.
  await deleteStoredFiles(projectId);
  for (const rows of deletedRows) await deletePieceByPiece(rows, projectId);
  await removeProjectFolder(projectId);
  deleteAppSetting(UNFINISHED_PREFIX + projectId);
}

/** Goes on with deletions that the end of the last process cut short. */
export async function finishInterruptedDeletions(): Promise<void> {
  const marks = getDb()
    .select({ key: appSettings.key })
    .from(appSettings)
    .where(like(appSettings.key, `${UNFINISHED_PREFIX}%`))
    .all();
  for (const { key } of marks) {
    const projectId = key.slice(UNFINISHED_PREFIX.length);
    log.info({ projectId }, 'Going on with the deletion of a project');
    try {
      await finishDeletion(projectId);
    } catch (err) {
      log.warn({ err, projectId }, 'The rest of a deleted project will be removed at the next start');
    }
  }
}

async function deleteStoredFiles(projectId: string): Promise<void> {
  const documents = getDb()
    .select({ id: artifacts.id, type: artifacts.type, filePath: artifacts.filePath })
    .from(artifacts)
    .where(eq(artifacts.workspaceId, projectId))
    .all();
  for (const { id, type, filePath } of documents) {
    if (type === 'slides') cleanupSlideThumbnailCache(id);
    if (!filePath) continue;
    deleteStoredFile(filePath);
    await setImmediate();
  }
}

async function deletePieceByPiece({ table, condition }: DeletedRows, projectId: string): Promise<void> {
  const remove = getSqlite().prepare<[string]>(
    `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${condition} LIMIT ${ROWS_AT_ONCE})`,
  );
  const removePiece = getSqlite().transaction(() => {
    const end = performance.now() + PIECE_MS;
    let removed: number;
    do removed = remove.run(projectId).changes;
    while (removed > 0 && performance.now() < end);
    return removed > 0;
  });
  while (removePiece.immediate()) await setImmediate();
}
