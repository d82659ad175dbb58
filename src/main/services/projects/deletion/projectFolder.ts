import { rm } from 'node:fs/promises';
import path from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('projects');

const folderOf = (projectId: string) => path.resolve(getAppConfig().workspacesDir, projectId);

/** Whether the application's database lies somewhere in the workspace's folder. */
export function isProtectedProjectDir(projectId: string): boolean {
  const toDatabase = path.relative(folderOf(projectId), getAppConfig().dbPath);
  return !path.isAbsolute(toDatabase) && toDatabase.split(path.sep)[0] !== '..';
}

/** Removes the workspace's folder with everything in it, unless the database lies there. */
export async function removeProjectFolder(projectId: string): Promise<void> {
  if (isProtectedProjectDir(projectId)) {
    log.error({ projectId }, 'The folder of a deleted project stays: it stores the application database');
    return;
  }
  try {
    await rm(folderOf(projectId), { recursive: true, force: true });
  } catch (err) {
    log.warn({ err, projectId }, 'The folder of a deleted project could not be removed');
  }
}
