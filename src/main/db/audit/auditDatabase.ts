import { dirname, join, parse } from 'node:path';
import type { Database } from 'better-sqlite3';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { DEFAULT_MIGRATIONS_FOLDER, runAuditMigrations } from './auditMigrations.ts';
import { ensureAuditTriggers } from './chain/triggers.ts';

/** The connection that the audit log was last opened on. */
let auditConnection: Database | undefined;

/** Whether events can be recorded. */
export const isAuditAvailable = (): boolean => auditConnection?.open ?? false;

/** The main connection, with the audit log attached. Only for use while that is available. */
export function getAuditConnection(): Database {
  if (!auditConnection?.open) throw new Error('The audit log is not available');
  return auditConnection;
}

export const resolveAuditDbPath = (mainDbPath: string): string =>
  join(dirname(mainDbPath), `${parse(mainDbPath).name}-audit.db`);

/** The file of an attached database; undefined when there is none under that name. */
const attachedFile = (sqlite: Database, schema: string): string | undefined =>
  (sqlite.pragma('database_list') as { name: string; file: string }[]).find(({ name }) => name === schema)
    ?.file;

function attach(sqlite: Database, path: string): void {
  sqlite.prepare('ATTACH ? AS audit').run(path);
}

/** Lets go of the file. Nothing is recorded until the log is opened again. */
export function detachAuditDb(sqlite: Database): void {
  if (attachedFile(sqlite, 'audit') !== undefined) sqlite.exec('DETACH audit');
  auditConnection = undefined;
}

interface AuditDbOptions {
  path?: string;
  migrationsFolder?: string;
}

/**
 * Attaches the audit log to the main connection and brings it up to date. `restoredTriggers` names the
 * protection that somebody had removed from it.
 */
export function initAuditDb(
  sqlite: Database,
  mainDbPath: string,
  {
    path = resolveAuditDbPath(mainDbPath),
    migrationsFolder = DEFAULT_MIGRATIONS_FOLDER,
  }: AuditDbOptions = {},
): { path: string; restoredTriggers: string[] } {
  auditConnection = undefined;
  if (attachedFile(sqlite, 'audit') === undefined) attach(sqlite, path);
  try {
    sqlite.pragma('audit.journal_mode = WAL');
    const existed = sqlite.prepare(`SELECT 1 FROM audit.sqlite_master WHERE name = 'audit_events'`).get();
    runAuditMigrations(sqlite, migrationsFolder);
    const created = ensureAuditTriggers(sqlite);
    auditConnection = sqlite;
    return { path, restoredTriggers: existed ? created : [] };
  } catch (error) {
    // Every write of the application locks all attached databases, and fails when one is damaged.
    detachAuditDb(sqlite);
    throw error;
  }
}

/**
 * Reads the workspace database and the audit log as they are now, whatever is written in the meantime,
 * through a connection of its own.
 */
export async function withDatabaseSnapshot<Result>(
  read: (sqlite: Database) => Promise<Result>,
): Promise<Result> {
  const main = getAuditConnection();
  const { sqlite } = openDatabaseConnection(main.name, { readonly: true });
  try {
    attach(sqlite, attachedFile(main, 'audit') ?? '');
    sqlite.exec('BEGIN');
    // The snapshot of a database begins with the first read from it.
    for (const schema of ['main', 'audit']) sqlite.prepare(`SELECT 1 FROM ${schema}.sqlite_master`).get();
    return await read(sqlite);
  } finally {
    sqlite.close();
  }
}
