import { Client, TypeOverrides, types } from 'pg';
import Cursor from 'pg-cursor';
import type { DatasetRow } from '#shared/schemas/dataset.ts';
import { jsonSafeRow } from '../jsonSafe.ts';

const ROWS_AT_ONCE = 2000;
/** A server that is alive says by itself that time is up, and in better words. */
const GRACE_MS = 1000;

/** Counts every row, and keeps the first. */
export async function queryPostgres(
  connectionString: string,
  sql: string,
  { rowCap, timeoutMs }: { rowCap: number; timeoutMs: number },
): Promise<{ rows: DatasetRow[]; rowCount: number }> {
  const client = new Client({ connectionString, connectionTimeoutMillis: timeoutMs });
  const { promise: broken, reject: breakOff } = Promise.withResolvers<never>();
  client.on('error', breakOff);
  // For all of it: the server times each batch of rows anew, and one that has gone silent times nothing.
  const timer = setTimeout(() => {
    breakOff(new Error(`The query ran longer than ${timeoutMs / 1000} seconds and was stopped.`));
    client.connection.stream.destroy();
  }, timeoutMs + GRACE_MS);

  async function read() {
    await client.connect();
    await client.query('BEGIN TRANSACTION READ ONLY');
    try {
      await client.query(`SELECT set_config('statement_timeout', $1, true)`, [String(Math.ceil(timeoutMs))]);
      await refuseActingFunctions(client, sql);
      // Through a cursor the server refuses a second statement, which could end the transaction.
      const cursor = client.query(new Cursor<object>(sql, [], { types: valueTypes() }));
      const rows: DatasetRow[] = [];
      let rowCount = 0;
      for (
        let batch = await cursor.read(ROWS_AT_ONCE);
        batch.length > 0;
        batch = await cursor.read(ROWS_AT_ONCE)
      ) {
        rows.push(...batch.slice(0, rowCap - rows.length).map(jsonSafeRow));
        rowCount += batch.length;
      }
      return { rows, rowCount };
    } finally {
      // Closing the connection rolls back as well.
      await client.query('ROLLBACK').catch(() => {});
    }
  }

  try {
    return await Promise.race([read(), broken]);
  } finally {
    await client.end();
    clearTimeout(timer);
  }
}

/**
 * A read-only transaction stops writes to tables, but not the functions of the server and its extensions that write
 * files, end sessions, open a second connection or run a text as a statement. The server marks nearly all of them
 * as volatile. Functions that the owner wrote in SQL are held by the transaction.
 */
const ACTING_FUNCTION = `
  SELECT proname FROM pg_catalog.pg_proc p
  JOIN pg_catalog.pg_language l ON l.oid = p.prolang
  WHERE proname = ANY($1::name[]) AND proname <> ALL($2::name[])
    AND (NOT lanpltrusted OR pronamespace = 'pg_catalog'::regnamespace)
    AND (provolatile = 'v' OR proname ~ '^(crosstab|connectby|xpath_table)')
    AND NOT 'internal'::regtype = ANY(proargtypes)
  LIMIT 1`;
/** Volatile, but harmless or refused by the transaction. */
const HARMLESS = ['random', 'clock_timestamp', 'timeofday', 'gen_random_uuid', 'pg_sleep', 'nextval'];

/** Every word counts, wherever it stands: a call needs no parentheses, and no quoting is to be misread. */
async function refuseActingFunctions(client: Client, sql: string): Promise<void> {
  if (/u&"/i.test(sql)) throw new Error('SQL rejected: Write names without Unicode escapes.');
  const words = [...new Set(sql.toLowerCase().match(/[a-z_]\w*/g))];
  const [found] = (await client.query<{ proname: string }>(ACTING_FUNCTION, [words, HARMLESS])).rows;
  if (found) throw new Error(`SQL rejected: The function ${found.proname} can do more than read tables.`);
}

/** Left alone, counts and sums come as texts, and a date as the midnight of this machine. */
function valueTypes(): TypeOverrides {
  const { INT8, NUMERIC, DATE, TIMESTAMP, INTERVAL } = types.builtins;
  const overrides = new TypeOverrides();
  overrides.setTypeParser(INT8, BigInt);
  overrides.setTypeParser(NUMERIC, (text) =>
    Math.abs(Number(text)) <= Number.MAX_SAFE_INTEGER ? Number(text) : text,
  );
  overrides.setTypeParser(DATE, String);
  overrides.setTypeParser(INTERVAL, String);
  overrides.setTypeParser(TIMESTAMP, (text) => text.replace(' ', 'T'));
  return overrides;
}
