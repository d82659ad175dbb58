/*
 * Describes the dataset table through an open engine connection: its columns with their types,
 * then counts, ranges, sample values, sample rows and warnings. The schema is read first and
 * passed in, since the column types decide which aggregates are asked for. Warnings come last
 * because they are worked out from the finished counts, without another query.
 */
import type { DuckDBConnection } from '@duckdb/node-api';
import type { ColumnDef, ColumnProfile, DatasetProfile, DatasetRow } from '#shared/schemas/dataset.ts';
import { inferSemanticLabel, isNumericType, isTemporalType } from '../columnTypes.ts';
import { DATASET_LIMITS } from '../limits.ts';
import { quoteIdent } from '../sql/sqlText.ts';
import { readCount, readRows, TABLE } from './openSidecar.ts';

const MOST_LISTED_VALUES = 16;
/** A profile is stored, listed and shown to models, and one cell can hold a whole book. */
const SAMPLE_CHARS = 500;
const WARN_FROM_NULL_PERCENT = 20;
const IDENTIFIER_ABOVE_ROWS = 100;

export async function readColumnDefs(connection: DuckDBConnection, table = TABLE): Promise<ColumnDef[]> {
  return (await readRows(connection, `DESCRIBE ${table}`)).map((row) => {
    const name = String(row.column_name);
    const duckType = String(row.column_type);
    const semanticLabel = inferSemanticLabel(name, duckType);
    // Anything but an explicit NO counts as nullable. The label's key is left out when none is
    // inferred.
    return { name, duckType, nullable: row.null !== 'NO', ...(semanticLabel && { semanticLabel }) };
  });
}

export async function buildDatasetProfile(
  connection: DuckDBConnection,
  schema: ColumnDef[],
): Promise<DatasetProfile> {
  const rowCount = await readCount(connection, `SELECT COUNT(*) AS n FROM ${TABLE}`);
  const columns = await profileColumns(connection, schema);
  return {
    rowCount,
    columns,
    sampleRows: await readSampleRows(connection),
    warnings: buildWarnings(rowCount, columns),
  };
}

/** All counts and ranges come from one pass over the table. */
async function profileColumns(connection: DuckDBConnection, schema: ColumnDef[]): Promise<ColumnProfile[]> {
  // Aliases carry the column's position, not its name, so a name with spaces or quotes cannot
  // disturb them. The loop below reads the results by the same position, so both must walk the
  // schema in the same order.
  const items = schema.flatMap(({ name, duckType }, i) => {
    const column = quoteIdent(name);
    const counts = [
      `COUNT(*) - COUNT(${column}) AS c${i}_null`,
      `COUNT(DISTINCT ${column}) AS c${i}_distinct`,
    ];
    const ends = ['min', 'max'];
    if (isNumericType(duckType))
      return [...counts, ...ends.map((end) => `${end}(${column}) AS c${i}_${end}`)];
    if (!isTemporalType(duckType)) return counts;
    // Cast to text because boundOf lets only strings and numbers through.
    return [...counts, ...ends.map((end) => `CAST(${end}(${column}) AS VARCHAR) AS c${i}_${end}`)];
  });
  const [found = {}] = await readRows(connection, `SELECT ${items.join(', ')} FROM ${TABLE}`);

  const profiles: ColumnProfile[] = [];
  for (const [i, column] of schema.entries()) {
    const distinctCount = Number(found[`c${i}_distinct`]);
    // Columns with 1 to 16 distinct values cost one more query each. At 0 the column is empty or
    // all null, and there is nothing to list.
    const hasFewValues = distinctCount >= 1 && distinctCount <= MOST_LISTED_VALUES;
    profiles.push({
      ...column,
      nullCount: Number(found[`c${i}_null`]),
      distinctCount,
      min: boundOf(found[`c${i}_min`], column),
      max: boundOf(found[`c${i}_max`], column),
      sampleValues: hasFewValues ? await readValues(connection, column.name) : undefined,
    });
  }
  return profiles;
}

function boundOf(value: unknown, { duckType }: ColumnDef): number | string | undefined {
  // Covers the null that an empty column yields, and columns for which no range was asked.
  if (typeof value !== 'string' && typeof value !== 'number') return undefined;
  if (!isNumericType(duckType)) return value;
  // Numbers may arrive as text and are converted; an infinite bound is left out, as JSON could not
  // carry it.
  return Number.isFinite(Number(value)) ? Number(value) : undefined;
}

async function readValues(connection: DuckDBConnection, name: string): Promise<unknown[] | undefined> {
  const column = quoteIdent(name);
  const sql = `SELECT DISTINCT ${column} AS v FROM ${TABLE} WHERE ${column} IS NOT NULL LIMIT ${MOST_LISTED_VALUES}`;
  // The profile is of use without them.
  const rows = await readRows(connection, sql).catch(() => undefined);
  return rows?.map(({ v }) => shortened(v));
}

async function readSampleRows(connection: DuckDBConnection): Promise<DatasetRow[]> {
  const rows = await readRows(connection, `SELECT * FROM ${TABLE} LIMIT ${DATASET_LIMITS.SAMPLE_ROWS}`);
  return rows.map((row) =>
    Object.fromEntries(Object.entries(row).map(([name, value]) => [name, shortened(value)])),
  );
}

function shortened(value: unknown): unknown {
  // Values other than strings are measured by their JSON. A short one keeps its type, a long list
  // or struct becomes a cut string. Cutting can split a surrogate pair, which toWellFormed
  // repairs.
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.length > SAMPLE_CHARS ? `${text.slice(0, SAMPLE_CHARS).toWellFormed()}…` : value;
}

function buildWarnings(rowCount: number, columns: ColumnProfile[]): string[] {
  return columns.flatMap(({ name, nullCount, distinctCount }) => {
    // With no rows this is NaN, which fails the comparison, so an empty table gets no null
    // warning. The unrounded share is compared: 25 nulls in 120 rows are 20.83, reported as 21%,
    // while 19.9 stays silent. Distinct counts ignore nulls, so a column reported as unique has
    // none.
    const share = (nullCount * 100) / rowCount;
    return [
      share >= WARN_FROM_NULL_PERCENT &&
        `${name} is ${Math.round(share)}% null (${nullCount}/${rowCount}). Filter or coalesce before aggregating.`,
      distinctCount === 1 &&
        rowCount > 1 &&
        `${name} has only one distinct value across ${rowCount} rows — probably not selective for filtering.`,
      distinctCount === rowCount &&
        rowCount > IDENTIFIER_ABOVE_ROWS &&
        `${name} is unique across all rows (looks like an identifier).`,
    ].filter((warning) => warning !== false);
  });
}
