/** The databases that the owner lets a workspace read. No server stands behind such a connection. */
import { parse } from 'node:path';
import { eq } from 'drizzle-orm';
import {
  deleteConnectionCredentials,
  logAuditEvent,
  storeConnectionCredential,
} from '#main/connections/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { type ConnectionConfig, isDatabaseConnection } from '#shared/schemas/connectionConfig.ts';
import { POSTGRES_CREDENTIAL, readPostgres, readSqliteFile } from './queryAdapters.ts';

export interface DatabaseConnection {
  id: string;
  name: string;
  type: 'postgres' | 'sqlite';
}

const TRIAL = { rowCap: 1, timeoutMs: 15_000 };

export const findConnection = (id: string) =>
  getDb().select().from(connections).where(eq(connections.id, id)).get();

export function listDatabaseConnections(workspaceId: string): DatabaseConnection[] {
  return getDb()
    .select()
    .from(connections)
    .where(eq(connections.workspaceId, workspaceId))
    .orderBy(connections.name)
    .all()
    .filter(isDatabaseConnection)
    .map(({ id, name, type }) => ({ id, name, type: type === 'postgres' ? type : 'sqlite' }));
}

/** Nothing is stored unless the database answers. */
export async function addPostgresConnection(
  workspaceId: string,
  name: string,
  connectionString: string,
): Promise<DatabaseConnection> {
  if (!/^postgres(?:ql)?:\/\//.test(connectionString)) {
    throw new ServiceError(
      'BAD_REQUEST',
      'Enter a connection string of the form postgresql://user:password@host/database.',
    );
  }
  await tryFirst(
    readPostgres(connectionString, 'SELECT 1', TRIAL),
    'The database did not let Tavrin in. Check the connection string, and that the database is running.',
  );
  return getDb().transaction(() => {
    const added = insertConnection(workspaceId, { name, type: 'postgres' }, {});
    storeConnectionCredential(added.id, POSTGRES_CREDENTIAL, connectionString);
    return added;
  });
}

/** The path comes from the system's dialog alone. Null when the owner picked nothing. */
export async function pickSqliteConnection(workspaceId: string): Promise<DatabaseConnection | null> {
  const [path] = await desktop.pickFiles({
    title: 'Connect a SQLite database',
    filters: [{ name: 'SQLite databases', extensions: ['db', 'sqlite', 'sqlite3', 'db3'] }],
    multiple: false,
  });
  if (!path) return null;
  await tryFirst(
    readSqliteFile(path, 'SELECT COUNT(*) FROM sqlite_master', TRIAL),
    'This file could not be read as a SQLite database. Pick another one.',
  );
  return insertConnection(workspaceId, { name: parse(path).name, type: 'sqlite' }, { path });
}

/** The database is not touched. Claims on it keep their last value, and fail at their next refresh. */
export function removeDatabaseConnection(id: string): void {
  const connection = findConnection(id);
  if (!connection || !isDatabaseConnection(connection)) return;
  getDb().transaction((tx) => {
    tx.delete(connections).where(eq(connections.id, id)).run();
    deleteConnectionCredentials(id);
  });
  logAuditEvent(id, 'uninstall', connection.name);
}

async function tryFirst(trial: Promise<unknown>, advice: string): Promise<void> {
  try {
    await trial;
  } catch (error) {
    const reason = error instanceof Error && error.message ? ` (${error.message})` : '';
    throw new ServiceError('BAD_REQUEST', advice + reason);
  }
}

function insertConnection(
  workspaceId: string,
  connection: Omit<DatabaseConnection, 'id'>,
  config: { path?: string },
): DatabaseConnection {
  const added = { id: generateId(), ...connection };
  getDb()
    .insert(connections)
    // It stays "disconnected", so nothing tries to start a server for it.
    .values({ ...added, workspaceId, config: config as ConnectionConfig, createdAt: timestamp() })
    .run();
  logAuditEvent(added.id, 'install', added.name);
  return added;
}
