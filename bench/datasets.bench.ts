/*
 * Measures the dataset engine with 100,000 rows of 20 columns: an import of rows in memory, an
 * import of the same rows from a CSV file, a foreign key check between the two datasets and a
 * grouped sum. `timed` collects the figures in the order of the calls and passes each result on,
 * as the later steps need the ids from the imports.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ask, chat, giveFile, importRows } from '#main/datasets/datasets.fixture.ts';
import { datasetService } from '#main/datasets/index.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const ROWS = 100_000;
const COLUMNS = 20;

/** Each figure includes the start of the engine's process, and an import its profile. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  // Set before any dataset is touched, so that the engine's files can land in the folder that is
  // removed at the end.
  process.env.TAVRIN_USER_DATA = folder;
  const connection = createTestDatabase();
  setConnection(connection, true);
  const figures: Figure[] = [];
  async function timed<T>(name: string, limit: number, work: () => Promise<T>): Promise<T> {
    const start = performance.now();
    const result = await work();
    figures.push({ name: `datasets: ${name}`, value: performance.now() - start, unit: 'ms', limit });
    return result;
  }
  try {
    const names = Array.from({ length: COLUMNS }, (_, c) => `c${c}`);
    // The columns repeat in threes: a whole number, a vendor, a fraction. Row 8 starts with 8,
    // `Vendor 8`, 1, and its `c3` is 11.
    const rows = Array.from({ length: ROWS }, (_, n) =>
      Object.fromEntries(names.map((name, c) => [name, [n + c, `Vendor ${n % 997}`, n / 8][c % 3]])),
    );
    // Joining turns each inner array into text with commas between its values. None of the values
    // contains a comma or a quote, so no escaping is needed.
    const path = giveFile('rows.csv', [names, ...rows.map(Object.values)].join('\n'));

    const { datasetId } = await timed('100,000 inline rows of 20 columns', 20_000, () => importRows(rows));
    const keys = await timed('the same from a CSV file', 20_000, () =>
      datasetService.importDataset(chat, { name: 'Keys', source: { kind: 'csv', path } }),
    );
    // `c0` runs from 0 to 99,999 and `c3` from 3 to 100,002, so all rows but the first three find
    // their key.
    const rule = {
      kind: 'foreign_key_dataset',
      column: 'c0',
      targetDatasetId: keys.datasetId,
      targetColumn: 'c3',
    } as const;
    await timed('a foreign key against 100,000 keys', 5000, () =>
      datasetService.validate({ datasetId, rules: [rule] }),
    );
    // `c1` has 997 different vendors, which is the number of groups.
    await timed('a sum by group', 2000, () => ask(datasetId, 'SELECT c1, SUM(c2) FROM data GROUP BY c1'));
    return figures;
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
