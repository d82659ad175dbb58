import { accessSync, constants, statSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { and, eq, isNotNull } from 'drizzle-orm';
import { getAppConfig, getWorkspaceDir } from '#main/config/index.ts';
import { browserDownloads } from '#main/contracts/browserDownloads.ts';
import { artifacts, getDb, knowledgeVaults } from '#main/db/index.ts';
import { liesIn, realPathOf } from '#main/lib/index.ts';
import type { DatasetContext } from './datasetContext.ts';

/** Not the workspace's folder itself, where the database and the sidecars lie. */
const OPEN_SUBFOLDERS = ['files', 'artifacts', 'context'];

/**
 * The file that a path, or a document's id, stands for. What is imported reaches a model, and the path is a
 * model's: so, once links are resolved, it must be a file that the owner has given to this workspace.
 */
export function resolveImportPath(context: DatasetContext, given: string): string {
  if (given === context.pickedPath) return given;
  const documents = getDb()
    .select({ id: artifacts.id, filePath: artifacts.filePath })
    .from(artifacts)
    .where(and(eq(artifacts.workspaceId, context.workspaceId), isNotNull(artifacts.filePath)))
    .all();
  const document = documents.find(({ id, filePath }) => id === given || filePath === given);
  if (document?.filePath) return document.filePath;

  const filesFolder = join(getWorkspaceDir(context.workspaceId), 'files');
  // Looking at a network path would already tell its host who asks.
  const isNetworkPath = /^[\\/]{2}/.test(given);
  for (const folder of isNetworkPath ? [] : [filesFolder, ...connectedFolders(context)]) {
    const path = realPathOf(resolve(folder, given));
    if (path && openFolders(context, path).some((open) => liesVisiblyIn(open, path))) return path;
  }
  // The same words whether or not it exists.
  throw new Error(
    `There is no file "${given}" that this project may import. If it lies in a folder of the owner's that you can read, read it there: a long table becomes a dataset by itself. Else ask the owner to import it in Documents, under Data.`,
  );
}

export function assertReadablePath(path: string): { size: number } {
  try {
    accessSync(path, constants.R_OK);
    const status = statSync(path);
    if (status.isFile()) return status;
  } catch {
    // Told below.
  }
  throw new Error(`The file ${path} cannot be read. Check that it is a file, and that it is still there.`);
}

const connectedFolders = ({ workspaceId }: DatasetContext): string[] =>
  getDb()
    .select({ rootPath: knowledgeVaults.rootPath })
    .from(knowledgeVaults)
    .where(eq(knowledgeVaults.workspaceId, workspaceId))
    .all()
    .map(({ rootPath }) => rootPath);

/** The folders through which the path may be reached. */
function openFolders(context: DatasetContext, path: string): string[] {
  const own = OPEN_SUBFOLDERS.map((name) => join(getWorkspaceDir(context.workspaceId), name));
  const downloads = browserDownloads.folderOf(context);
  // A connected folder may hold Tavrin's own, with the browser's profile and the other workspaces.
  const dataFolder = realPathOf(getAppConfig().userDataDir) ?? '';
  const opensDataFolder = (folder: string) => liesIn(folder, dataFolder) && liesIn(dataFolder, path);
  return [...own, ...connectedFolders(context), downloads]
    .flatMap((folder) => (folder && realPathOf(folder)) || [])
    .filter((folder) => !opensDataFolder(folder));
}

/** Hidden files, such as a folder's settings and keys, are not among what the owner has given. */
function liesVisiblyIn(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return !isAbsolute(way) && !way.split(sep).some((step) => step.startsWith('.'));
}
