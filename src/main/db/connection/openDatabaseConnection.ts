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
  const sqlite = readWritesToTheirEnd(new Database(source, options));
  try {
    // The mode is kept in the file, which a read-only connection cannot change.
    if (!options.readonly) {
      sqlite.pragma('journal_mode = WAL');
      // Else its log stays as large as the largest change until Tavrin ends, which may be weeks.
      sqlite.pragma('journal_size_limit = 67108864');
    }
    sqlite.pragma('foreign_keys = ON');
    sqlite.pragma('busy_timeout = 5000');
    sqlite.function('blocknote_to_text', { deterministic: true }, blocknoteToText);
    return { sqlite, db: drizzle(sqlite, { schema }) };
  } catch (error) {
    sqlite.close();
    throw error;
  }
}

/**
 * A statement that writes and answers with a row is committed when it has been read to its end. `get` stops at the row: on
 * a full disk it would give one that was never stored, and no error.
 */
function readWritesToTheirEnd(sqlite: Database.Database): Database.Database {
  const prepare = sqlite.prepare.bind(sqlite);
  const prepareWhole = (source: string) => {
    const statement = prepare<unknown[], unknown>(source);
    if (statement.reader && !statement.readonly) statement.get = (...params) => statement.all(...params)[0];
    return statement;
  };
  return Object.assign(sqlite, { prepare: prepareWhole as typeof sqlite.prepare });
}
