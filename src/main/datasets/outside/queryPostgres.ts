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
