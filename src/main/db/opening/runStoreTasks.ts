import { createLogger } from '#main/log/index.ts';
import type { DatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { hasObject } from './catalogue.ts';

const log = createLogger('database');

/** Something that an opening does with rows and can do without. */
export interface StoreTask {
  name: string;
  /** Left out while one of these does not exist. */
  tables: readonly string[];
  run: (connection: DatabaseConnection) => void;
}

/** Runs tasks in order. One that fails holds up nothing and is tried again at the next opening. */
export function runStoreTasks(tasks: readonly StoreTask[], connection: DatabaseConnection): void {
  for (const { name, tables, run } of tasks) {
    if (!tables.every((table) => hasObject(connection.sqlite, 'table', table))) continue;
    try {
      run(connection);
    } catch (err) {
      log.warn({ err }, `[db] ${name} failed (non-fatal):`);
    }
  }
}
