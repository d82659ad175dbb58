import {
  copyFileSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  unlinkSync,
} from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { MAX_IMPORT_BYTES, MB } from './limits.ts';

const log = createLogger('files');

const TEMP_ENDING = '.tmp';

/** The managed files folder, one for all workspaces. It appears with its first file. */
export const getFilesDir = (): string => join(getAppConfig().userDataDir, 'files');

/** Where workbooks that agents export lie, under names that the owner can read. */
export const getExportsDir = (): string => join(getAppConfig().userDataDir, 'exports');

export function assertImportableFile(sourcePath: string): void {
  const status = statSync(sourcePath);
  if (!status.isFile()) throw new ServiceError('PRECONDITION_FAILED', 'Only regular files can be imported.');
  if (status.size > MAX_IMPORT_BYTES) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `This file is ${Math.ceil(status.size / MB)} MB. Files up to ${MAX_IMPORT_BYTES / MB} MB can be imported.`,
    );
  }
}

export function copyFileToStorage(
  sourcePath: string,
  artifactId: string,
  format: string,
): { destPath: string; fileSize: number } {
  const destPath = storedPath(artifactId, format);
  return { destPath, fileSize: copyIn(sourcePath, destPath) };
}

/** Stores the file of a new document, and answers its path. */
export async function writeFileToStorage(
  bytes: Uint8Array,
  artifactId: string,
  format: string,
): Promise<string> {
  const destPath = storedPath(artifactId, format);
  await mkdir(getFilesDir(), { recursive: true, mode: 0o700 });
  await writeFile(destPath, bytes).catch((error: unknown) => {
    deleteStoredFile(destPath);
    throw error;
  });
  return destPath;
}

/** Keeps an upload until the owner confirms or skips it. */
export function copyFileToTempStorage(
  sourcePath: string,
  tempId: string,
  format: string,
): { tempPath: string; fileSize: number } {
  const tempPath = storedPath(tempId, format) + TEMP_ENDING;
  return { tempPath, fileSize: copyIn(sourcePath, tempPath) };
}

/** Makes a temporary copy the stored file of a document. */
export function promoteTempFile(tempPath: string, artifactId: string, format: string): string {
  if (!isManaged(tempPath) || !tempPath.endsWith(TEMP_ENDING)) throw new Error('This is no temporary copy.');
  const destPath = storedPath(artifactId, format);
  renameSync(tempPath, destPath);
  return destPath;
}

/** Never fails, and deletes nothing outside the folders of documents' files, whatever a row says. */
export function deleteStoredFile(path: string): void {
  try {
    if (!isManaged(path) && dirname(resolve(path)) !== getExportsDir()) {
      throw new Error("It lies outside the folders of documents' files.");
    }
    rmSync(path, { force: true });
    rmSync(versionsOf(path), { recursive: true, force: true });
  } catch (err) {
    log.warn({ err, path }, 'A stored file was not deleted');
  }
}

/** For start-up only: it also takes the copies of uploads that await confirmation. */
export function cleanupOrphanedTempFiles(): number {
  const folder = getFilesDir();
  if (!statSync(folder, { throwIfNoEntry: false })) return 0;
  let removed = 0;
  for (const name of readdirSync(folder).filter((entry) => entry.endsWith(TEMP_ENDING))) {
    try {
      unlinkSync(join(folder, name));
      removed++;
    } catch {
      // The next start tries again.
    }
  }
  return removed;
}

/** Writes beside a managed file and then swaps, so that a full disk leaves what stood there. */
export function replaceStoredFile(path: string, write: (draftPath: string) => void): void {
  if (!isManaged(path)) throw new Error('Only files of the managed files folder can be replaced.');
  mkdirSync(getFilesDir(), { recursive: true, mode: 0o700 });
  const draftPath = join(getFilesDir(), generateId() + TEMP_ENDING);
  try {
    write(draftPath);
    renameSync(draftPath, path);
  } finally {
    rmSync(draftPath, { force: true });
  }
}

/** Where earlier states of a stored file lie, which are deleted with it. */
const versionsOf = (path: string): string => `${path}.versions`;

/** Copies a stored file as it is now, and deletes the copies that have none of the `known` ids. */
export function keepFileVersion(path: string, versionId: string, known: readonly string[]): void {
  if (!isManaged(path)) throw new Error('Only files of the managed files folder have versions.');
  const folder = versionsOf(path);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const name of readdirSync(folder)) if (!known.includes(name)) rmSync(join(folder, name));
  copyFileSync(path, join(folder, versionId));
}

/** Answers the size of the stored file, which is then as it was. */
export function restoreFileVersion(path: string, versionId: string): number {
  replaceStoredFile(path, (draftPath) => copyFileSync(join(versionsOf(path), versionId), draftPath));
  return statSync(path).size;
}

function copyIn(sourcePath: string, destPath: string): number {
  assertImportableFile(sourcePath);
  replaceStoredFile(destPath, (draftPath) => copyFileSync(sourcePath, draftPath));
  return statSync(destPath).size;
}

const isManaged = (path: string) => dirname(resolve(path)) === getFilesDir();

function storedPath(id: string, format: string): string {
  const name = `${id}.${format}`;
  if (!/^[\w-]+\.\w+$/.test(name)) throw new Error(`"${name}" cannot be the name of a stored file.`);
  return join(getFilesDir(), name);
}

type SafeFilePath =
  | { ok: true; realFilePath: string; realFilesDir: string }
  | { ok: false; status: 404 | 403; reason: string };

/** Accepts a path only when it lies inside the managed folder after every link has been followed. */
export function resolveSafeFilePath(rawFilePath: string, filesDir: string): SafeFilePath {
  let realFilePath: string;
  let realFilesDir: string;
  try {
    realFilePath = realpathSync(resolve(rawFilePath));
    realFilesDir = realpathSync(filesDir);
  } catch (error) {
    return { ok: false, status: 404, reason: error instanceof Error ? error.message : String(error) };
  }
  const inside = realFilePath === realFilesDir || realFilePath.startsWith(realFilesDir + sep);
  if (!inside) return { ok: false, status: 403, reason: 'path outside managed storage' };
  return { ok: true, realFilePath, realFilesDir };
}
