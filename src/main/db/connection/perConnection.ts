import { getDb } from './current.ts';
import type { QueryBuilder } from './openDatabaseConnection.ts';

/** Prepares statements once for each database: building one takes far longer than running it. */
export function perConnection<Statements>(prepare: (db: QueryBuilder) => Statements): () => Statements {
  const prepared = new WeakMap<QueryBuilder, Statements>();
  return () => {
    const db = getDb();
    const statements = prepared.get(db) ?? prepare(db);
    prepared.set(db, statements);
    return statements;
  };
}
