/*
 * Brings rows from a file or from the caller into a dataset's own storage file and keeps its
 * database record in step. An import waits for its turn under its name, checks room, types and
 * source, and lets the engine build the table in a draft. Only when that has succeeded are the
 * record, the lineage and the file changed together. Until then a failure leaves the old dataset
 * untouched.
 */
import { constants, renameSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { z } from 'zod';
import { getDb } from '#main/db/index.ts';
import { readXlsxRows } from '#main/files/index.ts';
import { markOutsideText } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  type ColumnDef,
  ColumnDefSchema,
  type DatasetMetadata,
  type DatasetProfile,
  DatasetProfileSchema,
  type DatasetRow,
  type ImportMode,
  type ImportSource,
} from '#shared/schemas/dataset.ts';
import { HIDDEN_ROW_TITLE } from '#shared/spreadsheets/renderings.ts';
import { assertPlainType } from './columnTypes.ts';
import type { DatasetContext } from './datasetContext.ts';
import {
  appendLineage,
  contentFields,
  type DatasetScope,
  findDatasetByName,
  insertDataset,
  storedBytes,
  updateDataset,
} from './datasetRecords.ts';
import type { EngineSource } from './engine/importIntoSidecar.ts';
import { DATASET_LIMITS, LONG_JOB_TIMEOUT_MS } from './limits.ts';
import { assertReadablePath, resolveImportPath } from './resolveImportPath.ts';
import { runEngineJob } from './runEngineJob.ts';
import { datasetByteSize, datasetStoragePath, whenUnread, whileReading, withDraft } from './sidecarFiles.ts';

export interface ImportInput {
  name: string;
  description?: string | undefined;
  source: ImportSource;
  /**
   * Counts as "create" when left out, which makes a new dataset even if one of that name exists.
   */
  mode?: ImportMode | undefined;
  schema?: ColumnDef[] | undefined;
  /** Refuses to replace a dataset by one that lacks some of its columns: it may be another list of the same name. */
  keepsColumns?: boolean;
}

export interface ImportResult {
  datasetId: string;
  rowCount: number;
  schema: ColumnDef[];
  profile: DatasetProfile;
  sample: DatasetRow[];
  warnings: string[];
}

/**
 * Checks the engine's answer to an import job before its schema and profile are stored.
 */
export const TableDescriptionSchema = z.object({
  schema: z.array(ColumnDefSchema),
  profile: DatasetProfileSchema,
});

/**
 * Raise it whenever a file's rows come out otherwise than before. What was read earlier is then read again where its file
 * is known, and looked through where it is not.
 */
export const READING = 3;

/** The last import that was asked for under each name of a workspace. */
const lastImports = new Map<string, Promise<unknown>>();

/** All or nothing. Imports under one name take turns, so that each builds on the one before. */
export async function importDataset(context: DatasetContext, input: ImportInput): Promise<ImportResult> {
  // The pair is written as JSON so that no workspace id and name can run together into the key of
  // another pair.
  const key = JSON.stringify([context.workspaceId, input.name]);
  const start = () => importNow(context, input);
  // start is passed twice so that a failed import does not block the next one. Nothing is awaited
  // between reading the map and setting it, so two callers cannot both follow the same turn.
  const turn = lastImports.get(key)?.then(start, start) ?? start();
  lastImports.set(key, turn);
  try {
    return await turn;
  } finally {
    // A later import may have queued up meanwhile. Its entry has to stay, or the next caller would
    // not wait for it.
    if (lastImports.get(key) === turn) lastImports.delete(key);
  }
}

async function importNow(context: DatasetContext, input: ImportInput): Promise<ImportResult> {
  const { workspaceId, runId, signal } = context;
  const { name, mode = 'create', schema: askedSchema = [] } = input;
  assertRoomLeft(workspaceId);
  askedSchema.forEach(assertPlainType);
  const scope = resolveScope(context);
  // "replace" may find nothing and then creates the dataset; only "append" needs one that exists.
  const found = mode === 'create' ? undefined : findDatasetByName(workspaceId, name, scope);
  if (mode === 'append' && !found) {
    throw new Error(`There is no dataset named "${name}" to append to. Import with mode "create" first.`);
  }
  // A dataset that is found keeps its id and its path, so whatever refers to it goes on working.
  const id = found?.id ?? generateId();
  const storagePath = found?.storagePath ?? datasetStoragePath(workspaceId, id);
  const source = await prepareSource(context, input.source);

  return withDraft(workspaceId, async (draftPath) => {
    if (mode === 'append') {
      // Appending works on a copy of the stored file. With this flag the copy shares its blocks
      // where the file system can do that, and is an ordinary one elsewhere.
      await whileReading([storagePath], () => copyFile(storagePath, draftPath, constants.COPYFILE_FICLONE));
    }
    const { schema, profile: table } = await runEngineJob(
      { kind: 'import', storagePath: draftPath, source, mode, schema: askedSchema },
      TableDescriptionSchema,
      { timeoutMs: LONG_JOB_TIMEOUT_MS, signal },
    );
    const profile = { ...table, reading: READING };
    // This comes after the engine has run, because the new columns are not known earlier. Throwing
    // here gives up the draft alone.
    if (found && input.keepsColumns) assertKeepsColumns(found, schema);
    const content = contentFields(schema, profile, datasetByteSize(draftPath));
    const fields = { ...content, name, description: input.description ?? found?.description ?? '' };

    const swapIn = () => {
      // updateDataset finds no record if the dataset was dropped during the import. The error then
      // rolls back the transaction before the draft is moved, so a dropped dataset does not
      // return.
      if (!found) insertDataset({ ...fields, ...scope, id, workspaceId, storagePath });
      else if (!updateDataset(id, fields)) throw new Error(`Dataset not found: ${id}`);
      // An agent's own rows are marked as all that it writes.
      if (source.kind !== 'inline') markOutsideText(workspaceId, { type: 'dataset', id });
      appendLineage(id, {
        op: 'import',
        sourceKind: source.kind,
        sourceRef: 'path' in input.source ? input.source.path : null,
        runId,
        detailsJson: { mode, rowCount: content.rowCount, byteSize: content.byteSize },
      });
      // Last, since it alone cannot be rolled back.
      renameSync(draftPath, storagePath);
    };
    // The swap waits until nobody reads the old file. "immediate" takes SQLite's write lock at the
    // start, not at the first write.
    await whenUnread(storagePath, () => getDb().transaction(swapIn, { behavior: 'immediate' }));
    const { rowCount, sampleRows, warnings } = profile;
    return { datasetId: id, rowCount, schema, profile, sample: sampleRows, warnings };
  });
}

function assertKeepsColumns({ name, schema: before }: DatasetMetadata, schema: ColumnDef[]): void {
  // A filter comes and goes.
  const names = new Set(
    [...schema.map(({ name }) => name), HIDDEN_ROW_TITLE].map((name) => name.toLowerCase()),
  );
  // Names are compared without case: "Sum" in the new file keeps an old "sum". Added columns do no
  // harm.
  const lost = before.map((column) => column.name).filter((column) => !names.has(column.toLowerCase()));
  if (lost.length === 0) return;
  throw new Error(
    `You already have a list "${name}", and this file lacks its columns ${lost.join(', ')}. If it is another list, give the file another name. If it takes the old one's place, delete that under "Manage tables" first.`,
  );
}

/**
 * A run comes before a session where both are given, and without either the dataset belongs to the
 * workspace.
 */
function resolveScope({ runId, sessionId }: DatasetContext): DatasetScope {
  if (runId) return { scopeKind: 'run', scopeId: runId };
  return sessionId ? { scopeKind: 'session', scopeId: sessionId } : { scopeKind: 'workspace', scopeId: null };
}

function assertRoomLeft(workspaceId: string): void {
  const { WORKSPACE_BYTES_CAP } = DATASET_LIMITS;
  const total = storedBytes(workspaceId);
  // What is already stored is measured, not the import to come, so one import may carry the total
  // past the cap.
  if (total <= WORKSPACE_BYTES_CAP) return;
  throw new Error(
    `Workspace dataset byte cap exceeded (${total} > ${WORKSPACE_BYTES_CAP}). Promote and prune existing datasets before importing more.`,
  );
}

/** Nothing is read before its place and its size have passed. */
async function prepareSource(context: DatasetContext, source: ImportSource): Promise<EngineSource> {
  if (source.kind === 'inline') {
    assertSize(estimateInlineBytes(source.rows));
    return source;
  }
  const path = resolveImportPath(context, source.path);
  assertSize(assertReadablePath(path).size);
  if (source.kind !== 'xlsx') return { ...source, path };
  // A workbook is turned into rows here, so the engine gets JSON and no path. The first sheet is
  // taken unless the source names another.
  return { kind: 'xlsx', rowsJson: await readXlsxRows(path, source.sheetIndex ?? 0, source.sheetName) };
}

function assertSize(sourceBytes: number): void {
  const { MAX_BYTES } = DATASET_LIMITS;
  if (sourceBytes <= MAX_BYTES) return;
  throw new Error(`Import size ${sourceBytes} bytes exceeds DATASET_MAX_BYTES (${MAX_BYTES})`);
}

/**
 * A rough size, found by walking nested values: strings count their length, other plain values 8,
 * and keys nothing. { a: 1, b: "xyz" } gives 8 + 3 = 11.
 */
function estimateInlineBytes(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return Float64Array.BYTES_PER_ELEMENT;
  return Object.values(value).reduce((total: number, inner) => total + estimateInlineBytes(inner), 0);
}
