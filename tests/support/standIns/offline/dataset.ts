/*
 * Imports a large CSV and sums it, one step per answer. The step follows from the latest result:
 * none yet starts the import, a first refusal for a missing file writes the file and imports
 * again, an error ends the script, and a result without orders leads to the query, whose rows
 * become the closing list.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getWorkspaceDir } from '#main/config/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { OfflineScript } from './offlineScript.ts';
import { field } from './web.ts';

const FILE_NAME = 'orders.csv';
const REGIONS = ['North', 'East', 'South', 'West'];
/**
 * Sorts by the sum itself, since revenue is text once it is formatted and would sort as text.
 */
const SQL = `SELECT region, format('{:,}', COUNT(*)) AS orders, format('{:,.2f}', SUM(amount)) AS revenue
FROM data GROUP BY region ORDER BY SUM(amount) DESC`;

/** 100,000 orders, the same every time. */
function ordersCsv(): string {
  // Row 1 is North with 0.25, row 100,000 is West with 99.25. As 100 is a multiple of 4, each
  // region keeps to its own 25 amounts, so the sums differ: 1,206,250.00 for North, 1,281,250.00
  // for West.
  const lines = Array.from({ length: 100_000 }, (_, n) => `${n + 1},${REGIONS[n % 4]},${(n % 100) + 0.25}`);
  return `order_id,region,amount\n${lines.join('\n')}\n`;
}

const importOrders = {
  calls: [{ name: 'import_dataset', input: { name: 'Orders', source: { kind: 'csv', path: FILE_NAME } } }],
};

export const dataset: OfflineScript = {
  words: 'dataset',
  brings: 'a CSV of 100,000 orders, imported and summed',
  tool: 'query_dataset',
  answer(results) {
    const last = results.at(-1);
    if (last === undefined) return [importOrders];

    // The owner has no such file. The stand-in gives it to the project for them.
    if (last.includes('There is no file') && results.length === 1) {
      // Reached at most once per import: with two results a refusal goes on to the error check
      // instead.
      const folder = join(getWorkspaceDir(DEFAULT_WORKSPACE_ID), 'files');
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, FILE_NAME), ordersCsv());
      return [importOrders];
    }
    const [error] = field(last, 'error');
    if (error) return [`That did not work. ${error}`];

    const [orders, revenues] = [field(last, 'orders'), field(last, 'revenue')];
    if (orders.length === 0) {
      return [
        { calls: [{ name: 'query_dataset', input: { datasetId: field(last, 'datasetId')[0], sql: SQL } }] },
      ];
    }
    const lines = field(last, 'region').map(
      (region, n) => `- ${region}: ${revenues[n]} from ${orders[n]} orders`,
    );
    return [`The revenue of each region:\n\n${lines.join('\n')}`];
  },
};
