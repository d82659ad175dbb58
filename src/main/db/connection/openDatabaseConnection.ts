import Database from 'better-sqlite3';
import { drizzle, type BetterSQLite3Database } from 'drizzle-orm/better-sqlite3';
import { schema } from '../tables/index.ts';
import { blocknoteToText } from './blocknoteToText.ts';

export type QueryBuilder = BetterSQLite3Database<typeof schema>;

export interface DatabaseConnection {
  sqlite: Database.Database;
  db: QueryBuilder;
}

/** Opens a database file, or a serialised database, and configures the connection. */
export function openDatabaseConnection(
  source: string | Buffer,
  options: Database.Options = {},
): DatabaseConnection {
  const sqlite = new Database(source, options);
  try {
    // The mode is kept in the file, which a read-only connection cannot change.
    if (!options.readonly) sqlite.pragma('journal_mode = WAL');
    sqlite.pragma('foreign_keys = ON');
    sqlite.pragma('busy_timeout = 5000');
    sqlite.function('blocknote_to_text', { deterministic: true }, blocknoteToText);
    return { sqlite, db: drizzle(sqlite, { schema }) };
  } catch (error) {
    sqlite.close();
    throw error;
  }
}
