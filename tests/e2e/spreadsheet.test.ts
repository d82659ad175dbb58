/*
 * Works through a spreadsheet in the browser as its owner would, from typed formulas to a sourced
 * cell, AI help, sorting, a second sheet, export, import and an app run. One long test carries the
 * same sheet through all these steps, so each figure depends on the edits before it. Model
 * requests go to a local server, and the file dialogs are replaced by functions that return one
 * fixed path. The second test reads the workbook that the first one exported, so it can't run
 * alone.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyInput } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { importRows } from '#main/datasets/datasets.fixture.ts';
import { createArtifact, documentTools, requireArtifact } from '#main/documents/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { leadsArtifactId } from '#shared/leadsApp.ts';
import { parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { convertWithLibreOffice, printedText, testWithLibreOffice } from '../support/libreOffice.ts';
import { openScreen } from '../support/openScreen.ts';
import { type ModelStandIns, startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;
/**
 * The last model request that mentioned a target cell, as JSON text. Other requests get the same
 * answer but don't overwrite it.
 */
let asked = '';
/**
 * A function, because app is assigned only once testApp has resolved; the dialog replacements call
 * it later, when a file is picked.
 */
const workbookPath = () => join(app.dataDir, 'Costs.xlsx');

beforeAll(async () => {
  models = await startModelStandIns({
    answer: ({ body }) => {
      if (JSON.stringify(body).includes('Target cell')) asked = JSON.stringify(body);
      return ['{"formula": "SUM(D1:D2)+B3", "explanation": "Adds it all up."}'];
    },
  });
  // Of the server's variables, just the base URLs are handed on; the key is stored separately
  // below.
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key-1111'),
    env: Object.fromEntries(baseUrls),
    desktop: { pickSavePath: async () => workbookPath(), pickFiles: async () => [workbookPath()] },
  });
});

afterAll(async () => {
  // The app goes first, so that it can't call a model server that has already stopped.
  await app.stop();
  await models.stop();
});

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Turns D3 into row-index 2 and col-id 3. It reads one letter, so columns end at Z, and the row is
 * the position on screen, which differs from the stored row once the sheet is sorted.
 */
const cell = (address: string) =>
  `.ag-row[row-index="${Number(address.slice(1)) - 1}"] [col-id="${address.charCodeAt(0) - 65}"]`;
const click = (address: string) => app.page.locator(cell(address)).click();
/**
 * Polls, since a recalculated figure reaches the grid some time after the key press. The text must
 * match in full.
 */
const expectShown = (address: string, text: string) =>
  expect.poll(() => app.page.$eval(cell(address), (shown) => shown.textContent)).toBe(text);
async function chord(held: KeyInput, key: KeyInput) {
  await app.page.keyboard.down(held);
  await app.page.keyboard.press(key);
  await app.page.keyboard.up(held);
}

test('a sheet with formulas and a cell sourced from a dataset is saved and opened again', async () => {
  const { page } = app;
  await importRows([{ amount: 100 }, { amount: 50 }], { mode: 'create' }, { workspaceId });
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Costs', type: 'spreadsheet', content: '' }),
  );
  await openScreen(page, `/artifacts/${id}`);

  await click('A1');
  await page.keyboard.type('Rye');
  // Tab moves one cell to the right before each entry, filling B1, C1 and D1. The formula in D1 is
  // left unfinished on purpose.
  for (const text of ['12', '4', '=B1*']) {
    await page.keyboard.press('Tab');
    await page.keyboard.type(text);
  }
  // With a formula open, a click on a cell adds its address instead of leaving the entry: =B1*C1,
  // so 12 * 4 = 48.
  await click('C1');
  await page.keyboard.press('Enter');
  await expectShown('D1', '48');

  // Enter has returned to the first column.
  await page.evaluate(() => {
    // The paste event carries its own data, so the test doesn't depend on the system clipboard.
    // Tabs separate the cells, which fill A2 to C2.
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Buns\t1,000\t$0.50\r\n');
    document.activeElement?.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    );
  });
  await click('D1');
  await chord('Control', 'c');
  await page.keyboard.press('ArrowDown');
  await chord('Control', 'v');
  // The copied formula has moved down with its cell and now multiplies B2 by C2: 1000 * 0.5 = 500.
  await expectShown('D2', '500');
  // Extends the selection to D1 and D2, so Delete clears both, and a single undo has to bring them
  // back.
  await chord('Shift', 'ArrowUp');
  await page.keyboard.press('Delete');
  await expectShown('D1', '');
  await chord('Control', 'z');
  await expectShown('D1', '48');

  await click('B3');
  await press('Source this cell from data');
  await see('Columns: amount');
  await page.locator('[role=dialog] textarea').fill('SELECT SUM(amount) FROM data');
  await press('Preview');
  // The two imported amounts, 100 + 50.
  await page.waitForSelector('[role=dialog] ::-p-text(150)');
  await press('Insert value');
  await expectShown('B3', '150');

  await click('D3');
  await press('Ask AI about this cell');
  await page.locator('[aria-label=Request]').fill('total of everything');
  await page.keyboard.press('Enter');
  await see('AI: Adds it all up.');
  // The model's formula SUM(D1:D2)+B3 is computed in the sheet: 48 + 500 + 150 = 698.
  await expectShown('D3', '698');
  expect(asked).toContain(String.raw`placed): D3`);
  // The request was turned into JSON, where a tab is written as a backslash and a t, hence
  // String.raw. The pasted 1,000 and $0.50 reach the model as plain numbers.
  expect(asked).toContain(String.raw`Buns\t1000\t0.5\t500`);

  // The cell is still open when the sheet is saved.
  await click('C1');
  await page.keyboard.type('5');
  await chord('Control', 's');
  await see('Document saved');
  // Rows count from zero here, so index 2 is row 3. With 5 in C1, D1 becomes 60 and the total 60 +
  // 500 + 150 = 710.
  expect(parseSpreadsheetContent(requireArtifact(id).content).sheets[0]?.rows[2]?.D).toMatchObject({
    value: 710,
  });

  // And when the window goes away.
  await click('A3');
  await page.keyboard.type('Total');
  // The reload must wait for this: the cell is still open, and its text has to be in the stored
  // draft to survive.
  await expect.poll(() => requireArtifact(id).draftContent).toContain('Total');
  await importRows([{ amount: 200 }], { mode: 'replace' }, { workspaceId });
  await page.reload();
  await see('1 out of date');
  await expectShown('A3', 'Total');
  await press('Refresh');
  await expectShown('B3', '200');
  // The refreshed B3 adds 50 more than before: 60 + 500 + 200 = 760.
  await expectShown('D3', '760');

  await page.locator(cell('B2')).click({ button: 'right' });
  await press('Insert column left', 'menuitem');
  // The new column pushes the old B, C and D one place to the right. The total is unchanged, so
  // its references have moved along.
  await expectShown('E3', '760');
  await click('C3');
  await press('Remove');
  await page.waitForSelector('.sourced-claim-cell', { hidden: true });
  // Removing the source leaves the last figure in the cell as an ordinary value.
  await expectShown('C3', '200');

  // An edit in a sorted sheet goes to the row that is seen.
  await page.locator('.ag-header-cell[col-id="0"] [data-selected]').click();
  await press('Rows and columns');
  await press('Show sorted A to Z', 'menuitem');
  await expectShown('A1', 'Buns');
  await click('D1');
  await page.keyboard.type('1\n');
  // The first row on screen is Buns, stored as row 2. Its price becomes 1, so the product is 1000
  // * 1; writing to stored row 1 would have changed Rye instead.
  await expectShown('E1', '1000');

  await press('Add sheet');
  // References follow the stored rows, not the sorted view: E2 is the Buns product, so the result
  // is 1000 + 1.
  await page.keyboard.type('=Sheet1!E2+1\n');
  await expectShown('A1', '1001');
  await chord('Control', 's');
  await expect.poll(() => requireArtifact(id).content).toContain('Sheet2');
  await press('Export');
  await page.locator('[role=menuitem]::-p-text(".xlsx")').click();
  await see('Exported as');

  // An agent writes while a cell is open.
  await click('A2');
  await page.keyboard.type('mi');
  const operations = [{ op: 'set_cells', sheet: 'Sheet2', row: 5, values: { A: 'theirs' } }];
  await documentTools
    .find(({ name }) => name === 'edit')!
    .execute(
      { target: 'spreadsheet', patch: { artifactId: id, operations } },
      { ...toolContext({ workspaceId }), workspaceId },
    );
  // Which of the two depends on whether the draft was stored in time for the agent to build on it.
  await page.waitForFunction(() => /Keep my version|theirs/.test(document.body.textContent));
  // Completes the word begun before the agent's write, without another click, so the open cell
  // must have kept its focus and its text.
  await page.keyboard.type('ne\n');
  await expectShown('A2', 'mine');

  await press('Sheet actions');
  await press('Replace with an Excel file…', 'menuitem');
  await see('Excel file imported');
  // The file picker returns the workbook exported above, in which row 1 is Rye again: 12 * 5 = 60.
  // Sorting changed just the view.
  await expectShown('E1', '60');
  await click('A1');
  await chord('Control', 'z');
  // One undo takes back the whole import. The word was typed after the export, so it can't come
  // from the file.
  await expectShown('A2', 'mine');

  await press('Sheet actions');
  await press('Open the Leads app', 'menuitem');
  await see('Working surface for 3 apps');
  await page.locator(cell('E2')).click({ count: 2 });
  await press('Proposal', 'option');
  await expectShown('E2', 'Proposal');
  await expectAccessible(page);

  // An app reads the stored sheet, so it is saved first.
  await press('Weekly pipeline digest');
  await see('App run started');
  // No closing brace may stand between the two strings, so both must belong to the same row
  // object.
  expect(requireArtifact(leadsArtifactId(workspaceId)).content).toMatch(/"Tobias Renn"[^}]*"Proposal"/);
  // Lets the app run finish before the app is stopped.
  await page.waitForSelector('button[aria-busy]', { hidden: true });
});

testWithLibreOffice('its export opens elsewhere with the same figures', async () => {
  const [printed] = await convertWithLibreOffice({ 'Costs.xlsx': readFileSync(workbookPath()) }, 'pdf');
  // Rye 12 * 5 = 60, Buns 1000 * 1 = 1000, total 60 + 1000 + 200 = 1260, and 1001 from the second
  // sheet. The inserted column is empty and leaves no trace in the text.
  expect(await printedText(printed!)).toMatch(
    /Rye\s+12\s+5\s+60\s+Buns\s+1000\s+1\s+1000\s+Total\s+200\s+1260\s+1001/,
  );
});
