/*
 * Scripts a run in three calls: import two rows of sales, create a claim with its SQL, and insert
 * a paragraph that refers to the claim. The number of results selects the step, and each step
 * takes the id it needs from the last result.
 */
import type { OfflineScript } from './offlineScript.ts';
import { field } from './web.ts';

const rows = [
  { month: 'September', amount: 1800 },
  { month: 'October', amount: 2250 },
];
/**
 * Over the rows above, October sums to 2250 and September, the comparison, to 1800.
 */
const salesOf = (month: string) => `SELECT SUM(amount) FROM data WHERE month = '${month}'`;
const call = (name: string, input: Record<string, unknown>) => [{ calls: [{ name, input }] }];

export const sourcedFigure: OfflineScript = {
  words: 'source a figure',
  brings: 'a figure in the open document that keeps its query, to inspect and refresh',
  tool: 'edit',
  answer(results) {
    const last = results.at(-1);
    if (last === undefined)
      return call('import_dataset', { name: 'Sales', source: { kind: 'inline', rows } });
    // Checked before the steps are counted, so a failure at any step ends the run with its
    // message.
    const [error] = field(last, 'error');
    if (error) return [`That did not work. ${error}`];
    if (results.length === 1) {
      return call('create_sourced_claim', {
        kind: 'value',
        source: field(last, 'datasetId')[0],
        sql: salesOf('October'),
        format: { kind: 'currency' },
        comparison: { sql: salesOf('September'), window: 'September' },
        reasoning: 'All sales of October.',
      });
    }
    if (results.length > 2) return ['The figure stands at the top. Click it to see where it comes from.'];
    // The claim's id goes into the text in double braces, not the amount itself.
    const content = `October brought {{claim:${field(last, 'claimId')[0]}}} in sales.`;
    const operations = [{ op: 'insert_blocks', blocks: [{ type: 'paragraph', content }] }];
    return call('edit', { target: 'document', patch: { summary: 'Add the sales of October', operations } });
  },
};
