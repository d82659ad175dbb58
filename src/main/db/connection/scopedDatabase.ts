import { AsyncLocalStorage } from 'node:async_hooks';
import type { DatabaseConnection } from './openDatabaseConnection.ts';

interface Scope {
  connection: DatabaseConnection;
  assertCurrent: () => void;
}

const scopes = new AsyncLocalStorage<Scope>();

/**
 * Runs an operation in which `getDb()` and `getSqlite()` give another connection than the process's,
 * through everything that it awaits. `assertCurrent` is asked before each access and throws when the
 * operation must go no further.
 */
export async function runWithScopedDatabase<Result>(
  connection: DatabaseConnection,
  assertCurrent: () => void,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  const outer = scopes.getStore();
  if (!outer) return scopes.run({ connection, assertCurrent }, operation);
  if (outer.connection.sqlite !== connection.sqlite) {
    throw new Error('Cannot nest operations from different project databases');
  }
  return operation();
}

export const isScoped = (): boolean => scopes.getStore() !== undefined;

/** The connection of the operation that asks; undefined outside of any. */
export function scopedConnection(): DatabaseConnection | undefined {
  const scope = scopes.getStore();
  scope?.assertCurrent();
  return scope?.connection;
}
