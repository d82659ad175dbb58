/*
 * Measures the record tools through call, on 10,000 rows for each of three runs and a stream of a
 * million seen keys. The rows are staged and the keys inserted before any timing starts. Each case
 * is a name, a limit and a function, and its figure is the median of nine calls.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { call, task } from '#main/tools/records/records.fixture.ts';
import { runStaging } from '#main/tools/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const ROWS = 10_000;
const SEEN_KEYS = 1_000_000;
const ROUNDS = 9;

/** Reading a page of a large collection, and filtering against a stream that has grown for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const items = Array.from({ length: ROWS }, (_, n) => ({
      url: `https://bids.example/${n}`,
      title: `Paving works ${n}`,
      summary: 'The contractor renews the surface of the road. '.repeat(5),
      score: n % 100,
    }));
    connection.db.transaction(() => {
      // The same items under three run ids, so the table holds 30,000 rows and a query for one run
      // has others around it.
      for (const runId of ['earlier', 'run', 'later']) {
        for (const item of items) runStaging.stageRecord({ ...task, runId }, 'bids', item.url, item);
      }
    });
    // SQLite generates the million rows itself. Each key is 64 random lowercase hex digits, so
    // these rows only add bulk and match none of the items.
    connection.sqlite.exec(`
      WITH RECURSIVE counter(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counter WHERE n < ${SEEN_KEYS})
      INSERT INTO seen_items (id, workspace_id, stream, key_hash, first_seen_at, last_seen_at)
      SELECT n, 'w', 'bids', lower(hex(randomblob(32))), '', '' FROM counter`);
    // Marks items 5,000 to 9,999 through the tool itself, so their keys are stored in the form the
    // tool uses. The filter below then meets 5,000 known keys and 5,000 new ones.
    await call('mark_seen', { stream: 'bids', keyField: 'url', items: items.slice(ROWS / 2) });

    // Returns a function, so that nothing is queried until the timed loop calls it.
    const query = (input: object) => () => call('query_records', { collection: 'bids', ...input });
    const cases = [
      ['a page among 10,000', 20, query({ offset: 5000 })],
      [
        'a filtered, sorted page among 10,000',
        20,
        query({ where: { score: { gte: 70 } }, orderBy: 'score' }),
      ],
      [
        '10,000 keys against a million',
        200,
        () => call('filter_unseen', { stream: 'bids', keyField: 'url', items }),
      ],
    ] as const;
    const figures = [];
    for (const [name, limit, work] of cases) {
      const times: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        const start = performance.now();
        await work();
        times.push(performance.now() - start);
      }
      const value = times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
      figures.push({ name: `records: ${name}`, value, unit: 'ms', limit });
    }
    return figures;
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
