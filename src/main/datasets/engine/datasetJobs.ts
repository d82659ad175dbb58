import { isUtf8 } from 'node:buffer';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { DuckDBConnection } from '@duckdb/node-api';
import Papa from 'papaparse';
import { decodeText } from '#shared/decodeText.ts';
import { headerIndex } from '#shared/documents/headerIndex.ts';
import type {
  ColumnDef,
  DatasetProfile,
  DatasetRow,
  ImportMode,
  ValidationRule,
} from '#shared/schemas/dataset.ts';
import { buildDatasetProfile, readColumnDefs } from './buildDatasetProfile.ts';
import { type EngineSource, importIntoSidecar } from './importIntoSidecar.ts';
import { openSidecar, readRows, rowsOf, TABLE } from './openSidecar.ts';
import { filledCells, plainRows, warningsOfTotals } from './plainRows.ts';
import { runValidation } from './runValidation.ts';
import { withPlainNumbers } from './withPlainNumbers.ts';

interface ImportJob {
  kind: 'import';
  /** A draft, in a folder of its own. To append, it is a copy of the sidecar. */
  storagePath: string;
  source: EngineSource;
  mode: ImportMode;
  schema: ColumnDef[];
}

interface ValidateJob {
  kind: 'validate';
  storagePath: string;
  rules: ValidationRule[];
  profile: DatasetProfile;
  /** The sidecars that the rules name, by the id of their dataset. */
  targets: Record<string, string>;
}

export type DatasetJob =
  | ImportJob
  | ValidateJob
  | { kind: 'profile'; storagePath: string }
  | { kind: 'query'; storagePath: string; statement: string; mostRows: number };

/** The engine reads a meaning into a path: a pattern into `[` and `*`, columns into `a=b/`, an archive into `.gz`. */
const PLAIN_SOURCE_NAME = 'source';

/** Longer files are no reports that somebody reads, and would take much memory as texts. */
const MOST_REPORT_BYTES = 16 * 1024 * 1024;
const MOST_REPORT_ROWS = 50_000;

export function performDatasetJob(job: DatasetJob): Promise<unknown> {
  switch (job.kind) {
    case 'import':
      return inFolder(dirname(job.storagePath), () => importDraft(job));
    case 'validate':
      return validate(job);
    case 'profile':
      return openSidecar(job.storagePath, {}, describeStored);
    case 'query':
      return openSidecar(job.storagePath, {}, (connection) => query(connection, job.statement, job.mostRows));
  }
}

/** And back, since a folder in which a process stands cannot be removed everywhere. */
async function inFolder<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const before = process.cwd();
  process.chdir(folder);
  try {
    return await work();
  } finally {
    process.chdir(before);
  }
}

async function importDraft({ storagePath, source, mode, schema }: ImportJob): Promise<unknown> {
  const allowedPaths: string[] = [];
  const found: string[] = [];
  if ('path' in source) {
    const bytes = readAsUtf8(source.path);
    const records = source.kind === 'csv' ? recordsOf(bytes, source) : undefined;
    writeFileSync(PLAIN_SOURCE_NAME, records?.text ?? bytes);
    found.push(...(records?.warnings ?? []));
    allowedPaths.push(PLAIN_SOURCE_NAME);
  }
  return openSidecar(storagePath, { create: true, allowedPaths }, async (connection) => {
    const plainSource = 'path' in source ? { ...source, path: PLAIN_SOURCE_NAME } : source;
    const warnings = await importIntoSidecar(connection, plainSource, mode, schema);
    return withFileWarnings(await describeTable(connection), [...found, ...warnings]);
  });
}

/** A report's records as CSV, when its lines hold anything else or its numbers are written otherwise; else warnings alone. */
function recordsOf(
  bytes: Buffer | string,
  { delimiter = '', header, autoDetect = true }: Extract<EngineSource, { kind: 'csv' }>,
): { text?: string; warnings: string[] } {
  if (!autoDetect || header !== undefined || bytes.length > MOST_REPORT_BYTES) return { warnings: [] };
  const { data, errors, meta } = Papa.parse<string[]>(bytes.toString().replace(/^\uFEFF/, ''), {
    delimiter,
    skipEmptyLines: 'greedy',
  });
  // What cannot be told apart here is left to the engine, which says what is wrong.
  if (errors.length > 0) return { warnings: [] };
  const [headings = [], ...lines] = data.slice(headerIndex(data.map(filledCells)));
  const numbers = withPlainNumbers(lines, meta.delimiter);
  const { rows, ...report } = plainRows(numbers.rows);
  const warnings = [...numbers.warnings, ...report.warnings];
  if (rows.length === lines.length && numbers.rows === lines) return { warnings };
  return { text: Papa.unparse([headings, ...(rows as string[][])], { delimiter: meta.delimiter }), warnings };
}

/** The engine reads UTF-8 only. */
function readAsUtf8(path: string): Buffer | string {
  const bytes = readFileSync(path);
  if (bytes.length === 0)
    throw new Error('This file is empty: save or download it again and use the new copy.');
  const isUtf16 = /^(?:fffe|feff)/.test(bytes.toString('hex', 0, 2));
  if (!isUtf16 && bytes.includes(0))
    throw new Error('This file holds no text: save it as CSV or JSON and use that.');
  return isUtf8(bytes) ? bytes : decodeText(bytes);
}

function validate({ storagePath, rules, profile, targets }: ValidateJob): Promise<unknown> {
  const others = Object.entries(targets).filter(([, path]) => path !== storagePath);
  const catalogs = new Map(others.map(([id], position) => [id, `target_${position}`]));
  const attached = Object.fromEntries(others.map(([id, path]) => [catalogs.get(id), path]));
  return openSidecar(storagePath, { attached }, (connection) =>
    runValidation(connection, rules, { profile, catalogs }),
  );
}

interface TableDescription {
  schema: ColumnDef[];
  profile: DatasetProfile;
}

const withFileWarnings = (
  { schema, profile }: TableDescription,
  fileWarnings: string[],
): TableDescription => ({
  schema,
  profile: { ...profile, fileWarnings, warnings: [...fileWarnings, ...profile.warnings] },
});

async function describeTable(connection: DuckDBConnection): Promise<TableDescription> {
  const schema = await readColumnDefs(connection);
  return { schema, profile: await buildDatasetProfile(connection, schema) };
}

/** Rows that were stored before totals were known for what they are. */
async function describeStored(connection: DuckDBConnection): Promise<TableDescription> {
  const table = await describeTable(connection);
  if (table.profile.rowCount > MOST_REPORT_ROWS) return table;
  const rows = await readRows(connection, `SELECT * FROM ${TABLE}`);
  return withFileWarnings(table, warningsOfTotals(rows.map(Object.values)));
}

/** Holds by itself, whatever the gate has made of the text: one statement, and no more rows than asked for. */
async function query(
  connection: DuckDBConnection,
  statement: string,
  mostRows: number,
): Promise<DatasetRow[]> {
  const statements = await connection.extractStatements(statement);
  if (statements.count !== 1) throw new Error('Multiple statements are not allowed in query_dataset.');
  const prepared = await statements.prepare(0);
  const reader = await prepared.streamAndReadUntil(mostRows);
  try {
    return rowsOf(reader, mostRows);
  } finally {
    // The rows that were not read would keep the file open.
    reader.closeSync();
  }
}
