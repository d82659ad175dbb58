import Database from 'better-sqlite3';
import { drizzle, type BetterSQLite3Database } from 'drizzle-orm/better-sqlite3';
import { schema } from '../tables/index.ts';
import { blocknoteToText } from './blocknoteToText.ts';

export type QueryBuilder = BetterSQLite3Database<typeof schema>;

const MAX_KEPT_STATEMENTS = 200;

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
    return { sqlite, db: drizzle(keepStatements(sqlite), { schema }) };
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

/** SQLite takes several times as long to understand a query as to answer it, and nearly all of them come again. */
function keepStatements(sqlite: Database.Database): Database.Database {
  const kept = new Map<string, Database.Statement>();
  const prepare = (source: string) => {
    const statement = kept.get(source) ?? sqlite.prepare(source);
    // Somebody is in the middle of its rows.
    if (statement.busy) return sqlite.prepare(source);
    // Whoever had it last may have asked for rows without names.
    if (statement.reader) statement.raw(false);
    kept.delete(source);
    kept.set(source, statement);
    const [oldest] = kept.keys();
    if (kept.size > MAX_KEPT_STATEMENTS && oldest !== undefined) kept.delete(oldest);
    return statement;
  };
  return Object.create(sqlite, { prepare: { value: prepare } }) as Database.Database;
}
