import type { Database, Statement } from 'better-sqlite3';
import { getSqlite } from '#main/db/index.ts';

interface Kept<Value> {
  countChanges: Statement<[], number>;
  changes: number;
  values: Map<string, Value>;
}

/**
 * Keeps what was read until anything is written. One screen may ask dozens of times for the same row, and to build
 * a query costs far more than SQLite's answer. What is returned is shared: never change it.
 */
export function keptUntilWrite<Value>(): (key: readonly unknown[], read: () => Value) => Value {
  const byDatabase = new WeakMap<Database, Kept<Value>>();
  return (key, read) => {
    const sqlite = getSqlite();
    // What a transaction has written may be taken back, which counts as no change. Nor does what others write.
    if (sqlite.inTransaction || sqlite.readonly) return read();
    const kept: Kept<Value> = byDatabase.get(sqlite) ?? {
      // All other connections are opened for reading.
      countChanges: sqlite.prepare<[], number>('SELECT total_changes()').pluck(),
      changes: -1,
      values: new Map(),
    };
    byDatabase.set(sqlite, kept);
    const changes = kept.countChanges.get() ?? 0;
    if (kept.changes !== changes) {
      kept.changes = changes;
      kept.values = new Map();
    }
    const { values } = kept;
    const name = JSON.stringify(key);
    const known = values.get(name);
    if (known !== undefined || values.has(name)) return known as Value;
    const value = read();
    values.set(name, value);
    return value;
  };
}
