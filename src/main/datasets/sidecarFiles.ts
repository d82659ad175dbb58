/** Where the rows of datasets lie: in their workspace's folder, which takes them along when it is deleted. */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('datasets');

const SIDECAR_ENDING = '.duckdb';
const DRAFT_PREFIX = 'draft-';

export class DatasetSidecarMissingError extends Error {
  override readonly name = 'DatasetSidecarMissingError';
  readonly storagePath: string;

  constructor(storagePath: string) {
    super(
      `This dataset's data file is missing (${storagePath}). It may have been removed, or a database backup was restored without its dataset files. Tavrin will not recreate it as an empty dataset.`,
    );
    this.storagePath = storagePath;
  }
}

const getDatasetsDir = (workspaceId: string) => join(getAppConfig().workspacesDir, workspaceId, 'datasets');

export const datasetStoragePath = (workspaceId: string, datasetId: string): string =>
  join(getDatasetsDir(workspaceId), datasetId + SIDECAR_ENDING);

export const datasetByteSize = (storagePath: string): number => statSync(storagePath).size;

/** The work that is reading sidecars just now, with their paths. */
const readers = new Map<Promise<unknown>, readonly string[]>();
const draftsInUse = new Set<string>();

/** No file is swapped or deleted under this work. */
export async function whileReading<T>(storagePaths: readonly string[], work: () => Promise<T>): Promise<T> {
  const missing = storagePaths.find((path) => !existsSync(path));
  if (missing) throw new DatasetSidecarMissingError(missing);
  const reading = work();
  readers.set(reading, storagePaths);
  try {
    return await reading;
  } finally {
    readers.delete(reading);
  }
}

/** Makes the change as soon as nobody reads the file: when nobody does, before it returns. */
export async function whenUnread<T>(storagePath: string, change: () => T): Promise<T> {
  for (;;) {
    const reading = [...readers].filter(([, paths]) => paths.includes(storagePath)).map(([work]) => work);
    if (reading.length === 0) return change();
    await Promise.allSettled(reading);
  }
}

/** Never fails, and deletes nothing but a sidecar, whatever a row says. */
export function deleteDatasetFile(storagePath: string): void {
  if (extname(storagePath) !== SIDECAR_ENDING) return;
  whenUnread(storagePath, () => rmSync(storagePath, { force: true })).catch((err: unknown) =>
    log.warn({ err, storagePath }, 'The file of a dataset was not deleted'),
  );
}

/** Lends the path at which a new sidecar is built. What has not been moved away by the end is removed. */
export async function withDraft<T>(workspaceId: string, work: (draftPath: string) => Promise<T>): Promise<T> {
  const parent = getDatasetsDir(workspaceId);
  mkdirSync(parent, { recursive: true, mode: 0o700 });
  const folder = mkdtempSync(join(parent, DRAFT_PREFIX));
  draftsInUse.add(folder);
  try {
    return await work(join(folder, `draft${SIDECAR_ENDING}`));
  } finally {
    draftsInUse.delete(folder);
    await removeDraft(folder);
  }
}

/** Those of imports that the end of an earlier process cut short. */
export async function removeAbandonedDrafts(): Promise<void> {
  for (const workspaceId of await readdir(getAppConfig().workspacesDir)) {
    const parent = getDatasetsDir(workspaceId);
    if (!existsSync(parent)) continue;
    for (const name of await readdir(parent)) {
      const path = join(parent, name);
      const isDraft = name.startsWith(DRAFT_PREFIX) && !name.endsWith(SIDECAR_ENDING);
      if (isDraft && !draftsInUse.has(path)) await removeDraft(path);
    }
  }
}

const removeDraft = (folder: string) =>
  rm(folder, { recursive: true, force: true }).catch((err: unknown) =>
    log.warn({ err, folder }, 'What an import left behind was not removed'),
  );
