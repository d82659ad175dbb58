import {
  type DuckDBConnection,
  DuckDBInstance,
  type DuckDBResultReader,
  DuckDBTypeId,
  type DuckDBValue,
  type DuckDBValueConverter,
  type JS,
  JSDuckDBValueConverter,
} from '@duckdb/node-api';
import type { DatasetRow } from '#shared/schemas/dataset.ts';
import { jsonSafe } from '../jsonSafe.ts';
import { ENGINE_MEMORY_LIMIT } from '../limits.ts';
import { DATASET_TABLE, quoteIdent, quoteLiteral } from '../sql/sqlText.ts';

export const TABLE = quoteIdent(DATASET_TABLE);

export type NamedValues = Record<string, DuckDBValue>;

interface SidecarOptions {
  /** For an import alone. Without it nothing can be written, and a missing file is not made. */
  create?: boolean;
  /** The engine can write to these too, so no statement of an agent may run with any. */
  allowedPaths?: readonly string[];
  /** Other sidecars to read, by the name that statements give them. */
  attached?: Record<string, string>;
}

/** Lends a connection that reaches no other file and no network, in one transaction. */
export async function openSidecar<T>(
  storagePath: string,
  { create = false, allowedPaths = [], attached = {} }: SidecarOptions,
  work: (connection: DuckDBConnection) => Promise<T>,
): Promise<T> {
  const instance = await DuckDBInstance.create(storagePath, {
    autoinstall_known_extensions: 'false',
    autoload_known_extensions: 'false',
    memory_limit: ENGINE_MEMORY_LIMIT,
    // A query that is killed would leave behind what it has put on the disk.
    ...(!create && { access_mode: 'READ_ONLY', temp_directory: '' }),
  });
  const connection = await instance.connect();
  try {
    for (const [name, path] of Object.entries(attached)) {
      await connection.run(`ATTACH ${quoteLiteral(path)} AS ${quoteIdent(name)} (READ_ONLY)`);
    }
    await lockDownSidecar(connection, allowedPaths);
    await connection.run(create ? 'BEGIN TRANSACTION' : 'BEGIN TRANSACTION READ ONLY');
    const result = await work(connection);
    if (create) {
      await connection.run('COMMIT');
      // Closing would do it too, but keeps quiet when the disk is full.
      await connection.run('CHECKPOINT');
    }
    return result;
  } finally {
    connection.closeSync();
    instance.closeSync();
  }
}

/** In this order: each setting forbids changing those before it. */
async function lockDownSidecar(connection: DuckDBConnection, allowedPaths: readonly string[]): Promise<void> {
  await connection.run(`SET allowed_paths = [${allowedPaths.map(quoteLiteral).join(', ')}]`);
  await connection.run('SET enable_external_access = false');
  await connection.run('SET lock_configuration = true');
}

/** The client would give a count of microseconds for a time of day, and a midnight for a date. */
const READ_AS_TEXT = new Set([
  DuckDBTypeId.DATE,
  DuckDBTypeId.TIME,
  DuckDBTypeId.TIME_NS,
  DuckDBTypeId.TIME_TZ,
  DuckDBTypeId.INTERVAL,
]);

const convert: DuckDBValueConverter<JS> = (value, type) =>
  value !== null && READ_AS_TEXT.has(type.typeId)
    ? String(value)
    : JSDuckDBValueConverter(value, type, convert);

export function rowsOf(reader: DuckDBResultReader, most = Infinity): DatasetRow[] {
  const columns = reader
    .deduplicatedColumnNames()
    .map((name, at) => ({ name, at, type: reader.columnType(at) }));
  return Array.from({ length: Math.min(most, reader.currentRowCount) }, (_, row) =>
    Object.fromEntries(
      columns.map(({ name, at, type }) => [name, jsonSafe(convert(reader.value(at, row), type, convert))]),
    ),
  );
}

export async function readRows(
  connection: DuckDBConnection,
  sql: string,
  values?: NamedValues,
): Promise<DatasetRow[]> {
  return rowsOf(await connection.runAndReadAll(sql, values));
}

/** For a statement that gives one number, named `n`. */
export async function readCount(
  connection: DuckDBConnection,
  sql: string,
  values?: NamedValues,
): Promise<number> {
  const [row] = await readRows(connection, sql, values);
  return Number(row?.n ?? 0);
}
