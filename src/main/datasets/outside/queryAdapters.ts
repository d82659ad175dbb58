/** Read-only queries to a database that the owner has connected. Every call opens and closes its own connection. */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { getConnectionCredential } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { type DatasetRow, DatasetRowSchema } from '#shared/schemas/dataset.ts';
import { DEFAULT_ROW_CAP, DEFAULT_TIMEOUT_MS } from '../limits.ts';
import { runEngineJob } from '../runEngineJob.ts';
import { assertReadOnlySql } from '../sql/gates.ts';

export interface AdapterOptions {
  rowCap?: number;
  timeoutMs?: number;
}

export interface AdapterResult {
  rows: DatasetRow[];
  /** Counted before the cap. */
  rowCount: number;
  truncated: boolean;
}

export interface QueryAdapter {
  /** Fails with a sentence for the owner, or with the database's own. */
  query(connectionId: string, sql: string, options?: AdapterOptions): Promise<AdapterResult>;
}

const CountedRowsSchema = z.object({ rows: z.array(DatasetRowSchema), rowCount: z.int() });

type Read = (
  source: string,
  sql: string,
  limits: Required<AdapterOptions>,
) => Promise<z.infer<typeof CountedRowsSchema>>;

export const POSTGRES_CREDENTIAL = 'POSTGRES_CONNECTION_STRING';

export const readPostgres: Read = async (connectionString, sql, limits) =>
  (await import('./queryPostgres.ts')).queryPostgres(connectionString, sql, limits);

export const readSqliteFile: Read = (path, sql, limits) =>
  runEngineJob({ kind: 'sqlite', path, sql, ...limits }, CountedRowsSchema, limits);

const behindGate = (read: Read): QueryAdapter => ({
  async query(connectionId, sql, { rowCap = DEFAULT_ROW_CAP, timeoutMs = DEFAULT_TIMEOUT_MS } = {}) {
    const verdict = assertReadOnlySql(sql);
    if (!verdict.ok) throw new Error(`SQL rejected: ${verdict.reason}`);
    const { rows, rowCount } = await read(connectionId, sql, { rowCap, timeoutMs });
    return { rows, rowCount, truncated: rowCount > rowCap };
  },
});

const PostgresQueryAdapter = behindGate(async (connectionId, sql, limits) => {
  const connectionString = getConnectionCredential(connectionId, POSTGRES_CREDENTIAL);
  if (!connectionString) {
    throw new Error(`Postgres connection ${connectionId} has no POSTGRES_CONNECTION_STRING credential.`);
  }
  return readPostgres(connectionString, sql, limits);
});

const SQLiteQueryAdapter = behindGate(async (connectionId, sql, limits) => {
  const connection = getDb()
    .select({ config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  if (!connection) throw new Error(`Connection not found: ${connectionId}`);
  const path = z.object({ path: z.string().min(1) }).safeParse(connection.config).data?.path;
  if (!path) throw new Error(`SQLite connection ${connectionId} has no path configured.`);
  return readSqliteFile(path, sql, limits);
});

export const getAdapter = (sourceType: 'postgres' | 'sqlite'): QueryAdapter =>
  sourceType === 'postgres' ? PostgresQueryAdapter : SQLiteQueryAdapter;
