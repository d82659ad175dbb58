import { closeSync, openSync, readSync } from 'node:fs';
import type { DuckDBConnection } from '@duckdb/node-api';
import type { ColumnDef, DatasetRow, ImportMode, ImportSource } from '#shared/schemas/dataset.ts';
import { headerIndex } from '#shared/documents/headerIndex.ts';
import { isMonthFirst } from '#shared/isMonthFirst.ts';
import { HIDDEN_ROW_TITLE, TOTAL_ROW } from '#shared/spreadsheets/renderings.ts';
import { isIntegerType, isNumericType } from '../columnTypes.ts';
import { quoteIdent, quoteLiteral } from '../sql/sqlText.ts';
import { readColumnDefs } from './buildDatasetProfile.ts';
import { readCount, readRows, TABLE } from './openSidecar.ts';
import { AMOUNT, plainRows } from './plainRows.ts';

/** A sheet has been read by then. Its rows come as JSON, which the main process passes on without parsing it. */
export type EngineSource = Exclude<ImportSource, { kind: 'xlsx' }> | { kind: 'xlsx'; rowsJson: string };
type FileSource = Extract<ImportSource, { kind: 'csv' | 'json' }>;

/** `skip`: the lines above the table. */
type SkippingSource = FileSource & { skip?: number };

/** Of a file, to see where its table begins. */
const LOOKED_AT_BYTES = 65_536;

/** Where new rows stand until they have been checked and cast. */
const INCOMING = 'incoming';
const INT64_RANGE = 2 ** 63;

const BROKEN_CSV =
  'This CSV file is cut off, or its lines differ in their number of columns: export it again and use the new copy.';
const HIDDEN_ROWS = `The workbook hides the rows whose "${HIDDEN_ROW_TITLE}" is true, and its own totals may leave them out. Say so when a figure rests on them.`;
const BROKEN_JSON =
  'This JSON file is cut off, damaged or not in the format that was named: export it again and use the new copy.';

/** Makes the table, or adds to it. Replacing is making it in a new file. An empty schema is none. */
export async function importIntoSidecar(
  connection: DuckDBConnection,
  source: EngineSource,
  mode: ImportMode,
  schema: ColumnDef[],
): Promise<string[]> {
  if (source.kind === 'inline' || source.kind === 'xlsx') {
    const { rows, warnings } =
      source.kind === 'inline' ? { ...source, warnings: [] } : recordsOf(source, mode);
    await importInlineRows(connection, rows, mode, schema);
    return warnings;
  }
  return importFile(connection, await withoutPreamble(connection, source), mode, schema);
}

function recordsOf(
  { rowsJson }: { rowsJson: string },
  mode: ImportMode,
): { rows: DatasetRow[]; warnings: string[] } {
  const sheet = JSON.parse(rowsJson) as DatasetRow[];
  const names = Object.keys(sheet[0] ?? {}).filter((name) => name !== HIDDEN_ROW_TITLE && name !== TOTAL_ROW);
  const table = sheet.map((row) => names.map((name) => row[name]));
  const marked = (mark: string) =>
    new Set<readonly unknown[]>(table.filter((_, at) => sheet[at]?.[mark] === true));
  const hidden = marked(HIDDEN_ROW_TITLE);
  const { rows, warnings } = plainRows(table, hidden, marked(TOTAL_ROW));
  // A longer list keeps the columns that it has.
  const marks = hidden.size > 0 && mode !== 'append';
  return {
    rows: rows.map((row) => ({
      ...(Object.fromEntries(names.map((name, at) => [name, row[at]])) as DatasetRow),
      ...(marks && { [HIDDEN_ROW_TITLE]: hidden.has(row) }),
    })),
    warnings: marks ? [...warnings, HIDDEN_ROWS] : warnings,
  };
}

async function importFile(
  connection: DuckDBConnection,
  source: SkippingSource,
  mode: ImportMode,
  schema: ColumnDef[],
): Promise<string[]> {
  const table = mode === 'append' ? INCOMING : TABLE;
  const dates = await ambiguousDates(connection, source);
  await connection
    .run(`CREATE TABLE ${table} AS SELECT * FROM ${readerOf(source, schema, dates?.format)}`, {
      path: source.path,
    })
    .catch((error: unknown) => {
      throw inPlainWords(error);
    });
  const incoming = (await readColumnDefs(connection, table)).map(({ name }) => name);
  if (wasNotSplit(source, incoming)) throw new Error(BROKEN_CSV);
  await readAmounts(connection, table);
  const warnings = dates ? [dates.warning] : [];
  if (mode !== 'append') {
    await applySchemaCasts(connection, schema);
    return warnings;
  }

  const stored = (await readColumnDefs(connection)).map(({ name }) => name);
  if (incoming.length !== stored.length) {
    throw new Error(
      `The file has ${incoming.length} columns and the dataset ${stored.length}: ${stored.join(', ')}.`,
    );
  }
  await insertIncoming(connection, incoming, placesFor(incoming, stored), mode);
  return warnings;
}

/**
 * The engine itself passes over lines that are shorter than the table. A spreadsheet program fills them up, so that the
 * name of a report and its firm stand in a first row like any other.
 */
async function withoutPreamble(connection: DuckDBConnection, source: FileSource): Promise<SkippingSource> {
  if (source.kind !== 'csv' || source.autoDetect === false || source.header !== undefined) return source;
  // Not from every row: the first ones tell.
  const options = csvOptions(source, []).replace(', sample_size = -1', '');
  const sniff = `SELECT Delimiter AS delimiter, SkipRows AS skipped FROM sniff_csv(${quoteLiteral(source.path)}, ${options})`;
  const [sniffed] = await readRows(connection, sniff).catch(() => []);
  if (!sniffed || Number(sniffed.skipped) > 0) return source;
  const lines = firstLines(source.path).map((line) => line.replaceAll(/"(?:[^"]|"")*"/g, 'x'));
  const filled = lines.map(
    (line) => line.split(String(sniffed.delimiter)).filter((cell) => cell.trim()).length,
  );
  const skip = headerIndex(filled);
  return skip > 0 ? { ...source, skip } : source;
}

function firstLines(path: string): string[] {
  const bytes = Buffer.alloc(LOOKED_AT_BYTES);
  const file = openSync(path, 'r');
  try {
    const text = bytes.toString('latin1', 0, readSync(file, bytes));
    // The last one may be cut.
    return text.split(/\r\n|\r|\n/).slice(0, -1);
  } finally {
    closeSync(file);
  }
}

/** By name where the file has the same columns, in whatever order, and by position where it names none of them. */
function placesFor(incoming: string[], stored: string[]): string[] {
  const known = new Set(stored.map((name) => name.toLowerCase()));
  const unknown = incoming.filter((name) => !known.has(name.toLowerCase()));
  if (unknown.length === 0) return incoming;
  if (unknown.length === incoming.length) return stored;
  throw new Error(
    `The dataset has no column ${unknown.map((name) => `"${name}"`).join(', ')}. Its columns: ${stored.join(', ')}.`,
  );
}

/** Turns columns of amounts as reports write them, 1,234.50 or (200.00), into numbers that can be added up. */
async function readAmounts(connection: DuckDBConnection, table: string): Promise<void> {
  for (const { name, duckType } of await readColumnDefs(connection, table)) {
    if (duckType !== 'VARCHAR') continue;
    const cell = `trim(${quoteIdent(name)})`;
    const other = `${cell} <> '' AND NOT regexp_full_match(${cell}, '${AMOUNT}')`;
    const isMoney = `regexp_matches(${cell}, '[,$(]')`;
    const counts = `count(*) FILTER (WHERE ${isMoney}) AS money, count(*) FILTER (WHERE ${other}) AS other`;
    const [found] = await readRows(connection, `SELECT ${counts} FROM ${table}`);
    if (Number(found?.money) === 0 || Number(found?.other) > 0) continue;
    const amount = `TRY_CAST(replace(replace(replace(replace(${cell}, ',', ''), '$', ''), '(', '-'), ')', '') AS DOUBLE)`;
    await connection.run(`ALTER TABLE ${table} ALTER ${quoteIdent(name)} TYPE DOUBLE USING ${amount}`);
  }
}

interface DateReading {
  format: string;
  warning: string;
}

const DAY_FIRST = /^%-?d([./-])%-?m\1%([Yy])$/;

/**
 * Where no day is above 12, every row fits day first and month first, and the engine takes the day. The owner's region
 * then decides, as it does for what he types.
 */
async function ambiguousDates(
  connection: DuckDBConnection,
  source: SkippingSource,
): Promise<DateReading | undefined> {
  if (source.kind !== 'csv' || source.autoDetect === false || !isMonthFirst()) return undefined;
  const options = csvOptions(source, []);
  const [sniffed] = await readRows(
    connection,
    `SELECT DateFormat AS format FROM sniff_csv(${quoteLiteral(source.path)}, ${options})`,
  ).catch(() => []);
  const [, separator, year] = DAY_FIRST.exec(String(sniffed?.format)) ?? [];
  if (!separator || !year) return undefined;
  const format = `%m${separator}%d${separator}%${year}`;
  const dates = (await readRows(
    connection,
    `DESCRIBE SELECT * FROM read_csv(${quoteLiteral(source.path)}, ${options}, dateformat = '${format}')`,
  ).catch(() => [])) as { column_name: string; column_type: string }[];
  const before = await readRows(
    connection,
    `DESCRIBE SELECT * FROM read_csv(${quoteLiteral(source.path)}, ${options})`,
  ).catch(() => []);
  const isDate = (row: DatasetRow) => row.column_type === 'DATE';
  // One day above 12 makes such a column a text: then the day does come first.
  if (dates.filter(isDate).length < before.filter(isDate).length) return undefined;
  return {
    format,
    warning: `Dates such as 3${separator}4 were read with the month first. Say so if the day comes first in this file.`,
  };
}

/** About a broken file the engine writes a page, with advice on options that nobody here can set. */
function inPlainWords(error: unknown): unknown {
  const message = error instanceof Error ? error.message : '';
  if (message.includes('Error when sniffing file')) return new Error(BROKEN_CSV);
  return message.includes('Malformed JSON') ? new Error(BROKEN_JSON) : error;
}

/** When no delimiter fits every line, the engine may settle for none and make one column of them. */
const wasNotSplit = (source: FileSource, names: string[]): boolean =>
  source.kind === 'csv' && !source.delimiter && names.length === 1 && /[,;|\t]/.test(names.join());

/** Types are found from every row: guessed from the first ones, a later 9.5 would be rounded or refused. */
function readerOf(source: SkippingSource, schema: ColumnDef[], dateFormat?: string): string {
  if (source.kind === 'csv') {
    const options = csvOptions(source, schema);
    return `read_csv($path, ${options}${dateFormat ? `, dateformat = '${dateFormat}'` : ''})`;
  }
  const format = source.format === 'ndjson' ? 'newline_delimited' : 'array';
  return `read_json($path, format = '${format}', auto_detect = true, sample_size = -1)`;
}

function csvOptions(
  { autoDetect = true, delimiter, header, skip }: SkippingSource & { kind: 'csv' },
  schema: ColumnDef[],
): string {
  // Left to guess, the engine takes a row that begins with "#1001" for a comment and drops it.
  const options = [`auto_detect = ${autoDetect}`, `comment = ''`];
  if (delimiter) options.push(`delim = ${quoteLiteral(delimiter)}`);
  if (skip) options.push(`skip = ${skip}`);
  if (header !== undefined) options.push(`header = ${header}`);
  if (autoDetect) options.push('sample_size = -1');
  else if (schema.length > 0) {
    const columns = schema.map(({ name, duckType }) => `${quoteLiteral(name)}: ${quoteLiteral(duckType)}`);
    options.push(`columns = {${columns.join(', ')}}`);
  }
  return options.join(', ');
}

async function importInlineRows(
  connection: DuckDBConnection,
  rows: DatasetRow[],
  mode: ImportMode,
  schema: ColumnDef[],
): Promise<void> {
  if (rows.length === 0) {
    if (mode === 'append') return;
    if (schema.length === 0) throw new Error('Cannot create empty dataset without explicit schema');
    return createTable(connection, TABLE, schema);
  }
  const columns = schema.length > 0 ? schema : inferColumns(rows);
  if (columns.length === 0) throw new Error('Inline rows contain no fields');
  if (mode !== 'append') await createTable(connection, TABLE, columns);

  // As texts through the appender, which is a hundred times as fast as parameters; the engine casts them.
  const types = await storedTypes(connection);
  const names = columns.map(({ name }) => name);
  const cells = names.map((name) => ({
    name,
    isNumeric: isNumericType(types.get(name.toLowerCase()) ?? ''),
  }));
  await createTable(
    connection,
    INCOMING,
    names.map((name) => ({ name, duckType: 'VARCHAR', nullable: true })),
  );
  const appender = await connection.createAppender(INCOMING);
  for (const row of rows) {
    for (const { name, isNumeric } of cells) {
      const value = cellOf(row, name);
      if (value === null) appender.appendNull();
      else
        appender.appendVarchar(
          serializeCell(isNumeric && typeof value === 'boolean' ? Number(value) : value),
        );
    }
    appender.endRow();
  }
  appender.closeSync();
  await insertIncoming(connection, names, names, mode);
  if (mode !== 'append') await applySchemaCasts(connection, schema);
}

const cellOf = (row: DatasetRow, name: string): unknown =>
  Object.hasOwn(row, name) ? (row[name] ?? null) : null;

function serializeCell(value: unknown): string {
  if (value instanceof Date) return value.toISOString();
  if (typeof value === 'string') return value;
  if (typeof value === 'number' || typeof value === 'bigint') return String(value);
  return JSON.stringify(value, (_key, inner: unknown) => (typeof inner === 'bigint' ? String(inner) : inner));
}

function inferColumns(rows: DatasetRow[]): ColumnDef[] {
  const names = new Set<string>();
  for (const row of rows) for (const name of Object.keys(row)) names.add(name);
  return [...names].map((name) => ({ name, duckType: inferInlineColumnType(rows, name), nullable: true }));
}

function inferInlineColumnType(rows: DatasetRow[], name: string): string {
  const seen = new Set(rows.map((row) => typeOfCell(cellOf(row, name))));
  seen.delete(undefined);
  if (seen.has('VARCHAR')) return 'VARCHAR';
  if (seen.has('TIMESTAMP')) return seen.size === 1 ? 'TIMESTAMP' : 'VARCHAR';
  return ['DOUBLE', 'BIGINT', 'BOOLEAN'].find((type) => seen.has(type)) ?? 'VARCHAR';
}

function typeOfCell(value: unknown): string | undefined {
  if (value === null) return undefined;
  if (typeof value === 'boolean') return 'BOOLEAN';
  if (typeof value === 'bigint') return 'BIGINT';
  if (typeof value === 'number')
    return Number.isInteger(value) && Math.abs(value) < INT64_RANGE ? 'BIGINT' : 'DOUBLE';
  return value instanceof Date ? 'TIMESTAMP' : 'VARCHAR';
}

async function createTable(connection: DuckDBConnection, table: string, columns: ColumnDef[]): Promise<void> {
  const list = columns.map(
    ({ name, duckType, nullable }) => `${quoteIdent(name)} ${duckType}${nullable ? '' : ' NOT NULL'}`,
  );
  await connection.run(`CREATE TABLE ${table} (${list.join(', ')})`);
}

/** By the column's name in lower case, as the engine compares them. */
async function storedTypes(connection: DuckDBConnection): Promise<Map<string, string>> {
  return new Map(
    (await readColumnDefs(connection)).map(({ name, duckType }) => [name.toLowerCase(), duckType]),
  );
}

/** Moves each incoming column into the table's column at the same place of the other list. */
async function insertIncoming(
  connection: DuckDBConnection,
  from: string[],
  into: string[],
  mode: ImportMode,
): Promise<void> {
  if (mode === 'append') await assertNothingIsRounded(connection, from, into);
  await connection.run(`INSERT INTO ${TABLE} (${into.map(quoteIdent).join(', ')}) SELECT * FROM ${INCOMING}`);
  await connection.run(`DROP TABLE ${INCOMING}`);
}

/** A column whose first amounts happened to be whole would round the later ones without a word. */
async function assertNothingIsRounded(
  connection: DuckDBConnection,
  from: string[],
  into: string[],
): Promise<void> {
  const types = await storedTypes(connection);
  for (const [position, name] of into.entries()) {
    if (!isIntegerType(types.get(name.toLowerCase()) ?? '')) continue;
    const hasFraction = `TRY_CAST(${quoteIdent(from[position] ?? name)} AS DOUBLE) % 1 <> 0`;
    if ((await readCount(connection, `SELECT COUNT(*) AS n FROM ${INCOMING} WHERE ${hasFraction}`)) === 0)
      continue;
    throw new Error(
      `Column "${name}" holds whole numbers, and the new rows have fractions there. Import all rows again with mode "replace" and a schema that makes it DOUBLE.`,
    );
  }
}

/** Leaves exactly the schema's columns, in its order and of its types. */
async function applySchemaCasts(connection: DuckDBConnection, schema: ColumnDef[]): Promise<void> {
  if (schema.length === 0) return;
  const casts = schema.map(
    ({ name, duckType }) => `CAST(${quoteIdent(name)} AS ${duckType}) AS ${quoteIdent(name)}`,
  );
  await connection.run(`CREATE TABLE "data__typed" AS SELECT ${casts.join(', ')} FROM ${TABLE}`);
  await connection.run(`DROP TABLE ${TABLE}`);
  await connection.run(`ALTER TABLE "data__typed" RENAME TO ${TABLE}`);
}
