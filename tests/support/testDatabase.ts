import { afterEach, beforeEach } from 'vitest';
import { DatabaseNotOpenError, setConnection } from '#main/db/connection/current.ts';
import {
  openDatabaseConnection,
  type DatabaseConnection,
} from '#main/db/connection/openDatabaseConnection.ts';
import { applyMigrations, MIGRATIONS_FOLDER, readMigrations } from '#main/db/migrator.ts';
import { isLateWork } from './lateWork.ts';

let migrated: Buffer | undefined;

function migratedDatabase(): Buffer {
  const { sqlite } = openDatabaseConnection(':memory:');
  applyMigrations(sqlite, readMigrations(MIGRATIONS_FOLDER));
  const serialised = sqlite.serialize();
  sqlite.close();
  return serialised;
}

/** An empty workspace database in memory with today's schema: a copy of one that is migrated once. */
export function createTestDatabase(): DatabaseConnection {
  migrated ??= migratedDatabase();
  return openDatabaseConnection(migrated);
}

/**
 * Gives each test of the file, or of the surrounding `describe`, a database of its own behind
 * `getDb()` and `getSqlite()`.
 */
export function useTestDatabase(): void {
  let connection: DatabaseConnection;

  beforeEach(() => {
    connection = createTestDatabase();
    setConnection(closedToLateWork(connection), true);
  });

  afterEach(() => {
    setConnection(undefined, false);
    connection.sqlite.close();
  });
}

function closedToLateWork({ sqlite, db }: DatabaseConnection): DatabaseConnection {
  const open = <Value>(value: Value): Value => {
    if (isLateWork()) throw new DatabaseNotOpenError();
    return value;
  };
  return {
    get sqlite() {
      return open(sqlite);
    },
    get db() {
      return open(db);
    },
  };
}
