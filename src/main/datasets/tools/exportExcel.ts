/*
 * Writes the first rows of each requested dataset into one Excel file and records that file as an
 * artifact. The rows are read dataset by dataset, turned into plain cells and then rendered twice,
 * as bytes for the disk and as text for the artifact's content. The file is written before the
 * database transaction, and is removed again when the transaction fails. Sheets, their final names
 * and the entries of the answer are matched by position, so the order of the ids has to hold
 * throughout.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { plainFileName, writeToUniquePath, writeWorkbook } from '#main/documents/index.ts';
import { getExportsDir } from '#main/files/index.ts';
import { requiredText, textsOrOne } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import type { DatasetMetadata } from '#shared/schemas/dataset.ts';
import type { PlainCell, Sheet } from '#shared/spreadsheets/index.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { datasetService, requireInWorkspace } from '../datasetService.ts';
import { datasetTool } from './datasetTool.ts';

/**
 * The same number limits the read and stands in the tool's description, so the model is told the
 * limit that applies.
 */
const ROWS_PER_SHEET = 10_000;
/** 18 characters. */
const COLUMN_WIDTH = 126;

/**
 * Neither datasetId nor datasetIds is required here; exportDatasets answers with an error when
 * both are missing or empty.
 */
const InputSchema = z.object({
  datasetId: z.string().optional(),
  datasetIds: textsOrOne.optional().describe('Several, in the order of their sheets'),
  filename: requiredText.describe('Such as "Orders 2026"'),
  sheetMap: z.record(z.string(), z.string()).optional().describe('From dataset id to the name of its sheet'),
});

export const exportExcel = datasetTool({
  name: 'export_excel',
  description: `Write datasets into an Excel workbook, a sheet for each, among the owner's documents. A sheet holds the first ${ROWS_PER_SHEET.toLocaleString('en-US')} rows: where the answer says \`truncated\`, tell the owner that rows are missing.`,
  input: InputSchema,
  outputSchema: z.object({
    artifactId: z.string(),
    filePath: z.string(),
    byteSize: z.int().nonnegative(),
    sheets: z.array(
      z.object({
        datasetId: z.string(),
        sheetName: z.string(),
        rowCount: z.int().nonnegative(),
        truncated: z.boolean(),
      }),
    ),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  riskLevel: 'low',
  reliability: 'non_idempotent',
  mockResponse: {
    artifactId: 'mock-artifact-id',
    filePath: 'Mock Dataset.xlsx',
    byteSize: 5_000,
    sheets: [{ datasetId: 'mock-dataset-id', sheetName: 'Mock Dataset', rowCount: 100, truncated: false }],
  },
  run: exportDatasets,
});

async function exportDatasets(input: z.infer<typeof InputSchema>, context: DatasetContext) {
  // A filled datasetIds wins over datasetId, and an empty one falls back to it: [] with datasetId
  // "d1" gives ["d1"].
  const ids = input.datasetIds?.length ? input.datasetIds : input.datasetId ? [input.datasetId] : [];
  if (ids.length === 0) return { error: 'export_excel requires datasetId or datasetIds.' };
  // Every id is resolved before the first row is read, so a throw here leaves no file and no
  // record behind.
  const datasets = ids.map((id) => requireInWorkspace(context.workspaceId, id));

  const read = [];
  // Read one after the other, which keeps `read` in the order of the ids.
  for (const dataset of datasets) read.push(await readSheet(dataset, input.sheetMap?.[dataset.id], context));
  const { bytes, sheetNames } = await writeWorkbook({
    sheets: read.map(({ sheet }) => sheet),
    activeSheet: 0,
  });
  const { toWorkbookText } = await import('#shared/spreadsheets/workbookText.ts');
  // The names come from the workbook writer and not from the request, so the text, the file and
  // the answer agree on them. The headers become the first row. Only null and undefined turn into
  // empty text: 0 and false stay "0" and "false".
  const content = toWorkbookText(
    read.map(({ sheet: { columns, rows } }, at) => ({
      name: sheetNames[at] ?? '',
      rows: [
        columns.map(({ headerName }) => headerName),
        ...rows.map((row) => columns.map(({ field }) => String((row[field] as PlainCell) ?? ''))),
      ],
    })),
  );
  // The signal is looked at here for the last time. No file exists yet, and after this point the
  // file and its record are finished together.
  context.signal?.throwIfAborted();

  const folder = getExportsDir();
  await mkdir(folder, { recursive: true });
  // Cuts everything up to the last slash or backslash, then a closing ".xlsx": "reports/Orders
  // 2026.xlsx" becomes "Orders 2026". The extension is added again when the file is written and in
  // originalName.
  const name = plainFileName(input.filename.replace(/^.*[\\/]/s, '').replace(/\.xlsx$/, ''));
  const filePath = await writeToUniquePath(join(folder, name), 'xlsx', bytes);
  const written = { artifactId: generateId(), filePath, byteSize: bytes.byteLength };
  const now = timestamp();
  try {
    getDb().transaction((tx) => {
      tx.insert(artifacts)
        .values({
          id: written.artifactId,
          workspaceId: context.workspaceId,
          name,
          type: 'spreadsheet',
          content,
          contentFormat: 'markdown',
          tags: [],
          fileFormat: 'xlsx',
          filePath,
          fileSize: written.byteSize,
          originalName: `${name}.xlsx`,
          createdBySessionId: context.sessionId ?? null,
          createdByRunId: context.runId ?? null,
          createdAt: now,
          lastModified: now,
          contentModifiedAt: now,
        })
        .run();
      // sheetCount is that of the whole workbook, not of this dataset: an export of three ids
      // makes three records, each with sheetCount 3 and the same artifactId.
      for (const id of ids)
        datasetService.recordExport(id, { ...written, runId: context.runId, sheetCount: ids.length });
    });
  } catch (error) {
    // With force, a file that is already gone raises no error of its own, which would hide the one
    // thrown below.
    await rm(filePath, { force: true });
    throw error;
  }
  // rowCount covers the data rows only, without the header.
  const sheets = read.map(({ datasetId, sheet, truncated }, at) => ({
    datasetId,
    sheetName: sheetNames[at],
    rowCount: sheet.rows.length,
    truncated,
  }));
  return { ...written, sheets };
}

async function readSheet(dataset: DatasetMetadata, name: string | undefined, context: DatasetContext) {
  const { rows, truncated } = await datasetService.readRows(context, dataset.id, ROWS_PER_SHEET);
  // The profile decides which columns are exported and in what order; the schema steps in when the
  // profile lists none.
  const names = (dataset.profile.columns.length > 0 ? dataset.profile.columns : dataset.schema).map(
    (column) => column.name,
  );
  // The types come from the schema in either case and are matched to the columns by name.
  const times = new Set(
    dataset.schema.filter(({ duckType }) => duckType === 'TIMESTAMP').map((column) => column.name),
  );
  // A column's name is both its key in the rows and its header. Values of a row under other names
  // are left out.
  const sheet: Sheet = {
    name: name ?? dataset.name,
    columns: names.map((field) => ({ field, headerName: field, width: COLUMN_WIDTH })),
    rows: rows.map((row) =>
      Object.fromEntries(names.map((field) => [field, toCell(row[field], times.has(field))])),
    ),
  };
  return { datasetId: dataset.id, sheet, truncated };
}

/** Only plain values: a record in the data must not pass for a formula. */
function toCell(value: unknown, isTime: boolean): PlainCell {
  // For a time, "2026-01-05 10:30:00" becomes "2026-01-05T10:30:00Z". Text of another shape, such
  // as a date alone, stays as it is.
  if (typeof value === 'string') return isTime ? value.replace(/^(\S+) ([\d:.]+)$/, '$1T$2Z') : value;
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  // What is neither text, number nor boolean, such as a list or a nested record, is written as
  // JSON text.
  return value === null || value === undefined ? null : JSON.stringify(value);
}
