import { accessSync, constants, mkdirSync } from 'node:fs';
import path from 'node:path';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import manifest from '../../../package.json' with { type: 'json' };
import { resolveUserDataDir } from './userDataDir.js';

export const appVersion: string = manifest.version;

/** Where everything lies; absolute paths. */
export interface AppConfig {
  userDataDir: string;
  workspacesDir: string;
  logsDir: string;
  dbPath: string;
}

export class DataFolderError extends Error {
  override readonly name = 'DataFolderError';
  readonly code = 'DATA_FOLDER_UNAVAILABLE';
  readonly folder: string;

  constructor(folder: string, cause: unknown) {
    super(
      `Tavrin cannot write to its folder ${folder}. Make room on the disk and check who may write there, ` +
        'or set TAVRIN_USER_DATA to another folder.',
      { cause },
    );
    this.folder = folder;
  }
}

const WORKSPACE_SUBFOLDERS = ['context', 'artifacts', 'memory', 'files'];

let cached: AppConfig | undefined;

/** Creates the folders on the first call that succeeds; later calls do not touch the disk. */
export function getAppConfig(): AppConfig {
  if (cached) return cached;
  const userDataDir = resolveUserDataDir();
  const config: AppConfig = {
    userDataDir,
    workspacesDir: path.join(userDataDir, 'workspaces'),
    logsDir: path.join(userDataDir, 'logs'),
    dbPath: path.join(userDataDir, 'workspaces', DEFAULT_WORKSPACE_ID, 'workspace.db'),
  };
  makeFolder(config.logsDir);
  makeWorkspaceFolder(path.dirname(config.dbPath));
  cached = Object.freeze(config);
  return cached;
}

/** For tests that share a process and have a data folder each. */
export function forgetAppConfig(): void {
  cached = undefined;
}

/** The folder of one workspace, made with its subfolders when they are missing. */
export function getWorkspaceDir(workspaceId: string): string {
  const folder = path.join(getAppConfig().workspacesDir, workspaceId);
  makeWorkspaceFolder(folder);
  return folder;
}

function makeWorkspaceFolder(folder: string): void {
  makeFolder(folder);
  for (const name of WORKSPACE_SUBFOLDERS) makeFolder(path.join(folder, name));
}

/** For this user's eyes only: the folders hold the business's papers. */
function makeFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (error) {
    throw new DataFolderError(folder, error);
  }
}
