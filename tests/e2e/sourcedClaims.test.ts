/*
 * Places three claims in a document through the agent tools, makes the dataset behind two of them
 * change, and follows the refresh in the browser. Setup calls the main-process functions directly,
 * so the page first meets the document when its data is already out of date. The source id from
 * the first import ties the value and the table to the rows that are replaced later. The last
 * steps turn to the passage, which rests on a quote instead of a dataset.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createSourcedClaimTool } from '#main/datasets/claims/createSourcedClaimTool.ts';
import { importRows } from '#main/datasets/datasets.fixture.ts';
import { createArtifact, documentTools, requireArtifact } from '#main/documents/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;

beforeAll(async () => {
  app = await testApp({ signedIn: true, before: () => storeApiKey('anthropic', 'stand-in-key-1111') });
});

afterAll(() => app.stop());

const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * September stays at 1800 in both imports, so October's amount is the one figure that changes.
 */
const importSales = (october: number, mode: 'create' | 'replace') =>
  importRows(
    [
      { month: 'September', amount: 1800 },
      { month: 'October', amount: october },
    ],
    { mode },
    { workspaceId },
  );

test('the claims that an agent placed go out of date with their dataset, and the owner refreshes them', async () => {
  const { page } = app;
  const { datasetId: source } = await importSales(2250, 'create');
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Sales', type: 'document', content: 'The end.' }),
  );
  // The edit below names no artifact in its patch, so this page context is what ties the call to
  // the new document.
  const context = {
    ...toolContext({ workspaceId, pageContext: { entityType: 'artifact', entityId: id } }),
    workspaceId,
  };
  // The tool's answer holds the ready-made content as the first value of its place object, so it
  // is taken without relying on the key.
  const place = async (input: Record<string, unknown>) =>
    Object.values(
      ((await createSourcedClaimTool.execute(input, context)) as { place: object }).place,
    )[0] as unknown;
  const salesOf = (month: string) => `SELECT SUM(amount) FROM data WHERE month = '${month}'`;
  const [value, table, passage] = await Promise.all([
    place({
      kind: 'value',
      source,
      sql: salesOf('October'),
      format: { kind: 'currency' },
      comparison: { sql: salesOf('September'), window: 'September' },
      reasoning: 'All sales of October.',
    }),
    place({ kind: 'table', source, sql: 'SELECT * FROM data' }),
    place({
      kind: 'inference',
      text: 'Brass sells best',
      evidence: [{ quote: 'Brass again', source: 'Order book' }],
    }),
  ]);
  // The passage and the value stand inside a paragraph's content, while the table is a block of
  // its own.
  const blocks = [
    { type: 'paragraph', content: [passage, ', and October brought ', value, ' in all.'] },
    table,
  ];
  await documentTools
    .find(({ name }) => name === 'edit')!
    .execute({ target: 'document', patch: { operations: [{ op: 'insert_blocks', blocks }] } }, context);
  // Kept from before the refresh, so that the stored text can be compared with it afterwards.
  const written = requireArtifact(id).content;

  // October goes from 2250 to 2700. That outdates the value and the table, hence the count of 2;
  // the passage has no dataset and isn't counted.
  await importSales(2700, 'replace');
  await openScreen(page, `/artifacts/${id}`);
  await see('2 out of date');
  await see('$2,250');
  await expectAccessible(page);
  await page.locator('::-p-aria([name="Refresh"][role="button"])').click();
  // Waiting for the verified status together with the new amount keeps the click from landing on
  // the old figure.
  await page.locator('[data-claim-status=verified]::-p-text($2,700)').click();
  await see('All sales of October.');
  await expectAccessible(page);
  // Refreshing brings new figures to the screen but neither rewrites the document nor leaves a
  // draft behind.
  expect(requireArtifact(id)).toMatchObject({ content: written, draftContent: null });

  // The passage can be typed in, although a click on it opens its source.
  await page.keyboard.press('Escape');
  await page.locator('[data-claim-status=inferred]').click();
  await see('Brass again');
  await page.keyboard.type(' very');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The click decides where the caret lands, so the word may stand anywhere between Brass and
  // best. Excluding quotation marks keeps the match inside one string of the stored JSON.
  await expect.poll(() => requireArtifact(id).draftContent).toMatch(/"Brass[^"]*very[^"]*best"/);
});
