import type { Database } from 'better-sqlite3';
import type { DatabaseConnection, QueryBuilder } from './openDatabaseConnection.ts';
import { isScoped, scopedConnection } from './scopedDatabase.ts';

let processConnection: DatabaseConnection | undefined;
let available = false;

/** Something asked for the database before it was open, or after it was closed. */
export class DatabaseNotOpenError extends Error {
  override readonly name = 'DatabaseNotOpenError';

  constructor() {
    super('Your data is not open. Start Tavrin again.');
  }
}

function current(): DatabaseConnection {
  const connection = scopedConnection() ?? processConnection;
  if (!connection) throw new DatabaseNotOpenError();
  return connection;
}

export const getDb = (): QueryBuilder => current().db;

export const getSqlite = (): Database => current().sqlite;

/** For code that may run before the database is open or after it could not be opened. */
export const isDbAvailable = (): boolean => available || isScoped();

/**
 * Makes a connection the one of this process. The steps of the opening work on it while it is not
 * yet `ready`; everybody else waits until it is.
 */
export function setConnection(connection: DatabaseConnection | undefined, ready: boolean): void {
  processConnection = connection;
  available = connection !== undefined && ready;
}

/** Closes the process's connection; afterwards the database is unavailable. */
export function closeDb(): void {
  const connection = processConnection;
  setConnection(undefined, false);
  connection?.sqlite.close();
}
