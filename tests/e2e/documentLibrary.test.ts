/*
 * These tests walk through the document library as its owner does: rename, file, tabs, closing,
 * deleting, dropping files, moving to Knowledge and starting from New. They share one app and its
 * store, acting through the page and checking the result in the store or on the screen. The first
 * test leaves the library empty, and the drop test relies on that when it expects exactly one
 * document. Writes made through the page arrive with a delay, so checks that may come too early
 * are polled.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb, knowledgeDocs, sourcedClaims } from '#main/db/index.ts';
import { createArtifact, documentTools, getArtifact, listArtifacts } from '#main/documents/index.ts';
import { createSourcedClaimTool } from '#main/datasets/claims/createSourcedClaimTool.ts';
import { importRows } from '#main/datasets/datasets.fixture.ts';
import { storeApiKey } from '#main/models/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { markdownOf, NewArtifactSchema } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/**
 * Assigned in `beforeAll`; the helpers below read it when they are called, so they can be declared
 * before the app exists.
 */
let app: TestApp;

beforeAll(async () => {
  app = await testApp({ signedIn: true, before: () => storeApiKey('anthropic', 'stand-in-key-1111') });
});

afterAll(() => app.stop());

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (path: string) => openScreen(app.page, path);
const add = (name: string, content: string, folder?: string) =>
  createArtifact(NewArtifactSchema.parse({ workspaceId, name, type: 'document', content, folder })).id;
/**
 * Gives the tab names in the order shown, and an empty array when no tab is open, so a poll can
 * wait for the last tab to go.
 */
const shownTabs = () =>
  app.page.$$eval('[aria-label="Open documents"] .truncate', (all) => all.map((one) => one.textContent));

/**
 * The click puts the caret somewhere inside the matched text, and End takes it to the end of that
 * line, so the typed words follow whatever stands there. Requiring `contenteditable=true` makes
 * the click wait until the editor accepts input.
 */
async function typeAfter(text: string, typed: string) {
  await app.page.locator(`.bn-editor[contenteditable=true] ::-p-text(${text})`).click();
  await app.page.keyboard.press('End');
  await app.page.keyboard.type(typed);
}

/**
 * Control has to be held down around the key press and released afterwards, or later typing would
 * be read as shortcuts.
 */
async function shortcut(key: 'p' | 'w') {
  await app.page.keyboard.down('Control');
  await app.page.keyboard.press(key);
  await app.page.keyboard.up('Control');
}

test('documents are renamed, filed, opened side by side, saved on closing and deleted with their folder', async () => {
  const { page } = app;
  const quote = add('Quote', 'Sixteen letters');
  const plan = add('Install plan', 'On Friday', 'Clients/North');
  await open('/artifacts');

  await press('More actions for Quote');
  await press('Rename', 'menuitem');
  // Typing goes to whatever has the focus, so the rename field must have it first. The line break
  // at the end of the typed name presses Enter and confirms it.
  await page.waitForSelector('[aria-label="Rename document"]:focus');
  await page.keyboard.type('Bakery quote\n');
  await press('More actions for Bakery quote');
  await press('Move to folder', 'menuitem');
  await press('Clients', 'menuitemradio');
  // The click returns before the move is stored, hence the poll. It checks the rename and the move
  // together.
  await expect.poll(() => getArtifact(quote)).toMatchObject({ name: 'Bakery quote', folder: 'Clients' });
  await expectAccessible(page);

  await press('Bakery quote, Document, You');
  await typeAfter('Sixteen letters', ' of brass');
  await shortcut('p');
  await page.waitForSelector('[role=combobox]:focus');
  // The letters are not a substring of the name but occur in it in this order: Inst-all pl-an. So
  // the search has to match loosely, and Enter opens the hit.
  await page.keyboard.type('instpl\n');
  await see('On Friday');
  await press('Chat');
  await see('What should change?');
  await expectAccessible(page);

  // Its page is not the one that is shown, and has to be for the save.
  await press('Close Bakery quote');
  await press('Save and close');
  await expect.poll(shownTabs).toEqual(['Install plan']);
  // Read once without polling: when the tab has gone, the text must already be in the store.
  expect(markdownOf(getArtifact(quote)!.content, 'blocknote')).toContain('Sixteen letters of brass');

  await typeAfter('On Friday', ' or never');
  await shortcut('w');
  await press('Discard changes');
  await press('Install plan, Document, You');
  // Two words are "On Friday". Had " or never" survived the discard, the count would be four.
  await see('Saved · 2 words');

  const inTree = '[aria-label="Documents and folders"] [aria-current]';
  await page.waitForSelector(inTree);
  await page.focus(inTree);
  // The first arrow moves from the document to its folder North, the second collapses that folder;
  // the focus has to stay on it.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.waitForSelector('[title=North][aria-expanded=false]:focus');

  await press('More actions for the folder Clients');
  await press('Delete', 'menuitem');
  // The count includes subfolders: the quote lies in Clients itself, the plan in Clients/North.
  await see('2 documents');
  await press('Delete folder');
  await see('No documents yet');
  await expect.poll(shownTabs).toEqual([]);
  expect(getArtifact(plan)).toBeUndefined();
});

test('of dropped files, those that can be read come in and open', async () => {
  const { page } = app;
  // Both files get the same HTML as content, so the extension alone decides. Its case does not
  // matter, and just the last part is cut off: Offer.Final.HTML becomes "Offer.Final".
  const files = ['Offer.Final.HTML', 'notes.txt'].map((name) => join(app.dataDir, name));
  for (const file of files) writeFileSync(file, '<h1>Offer</h1>');
  await open('/artifacts');
  await see('Start with New');
  // The drag is sent through the DevTools protocol because a script in the page cannot make a drop
  // that carries real file paths. The three events must come in this order, as in a drag by hand.
  const session = await page.createCDPSession();
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', {
      type,
      x: 600,
      y: 400,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
  await see('Unsupported file type: .txt');
  await expect.poll(shownTabs).toEqual(['Offer.Final']);
  // An array pattern also fixes the length, so notes.txt must have left nothing behind.
  expect(await listArtifacts(workspaceId)).toMatchObject([{ name: 'Offer.Final', fileFormat: 'html' }]);
  await press('Reveal');
  await page.waitForSelector('.bg-selected [aria-label^="Offer.Final, HTML"]');
});

test('a move to Knowledge takes what was just typed, and sourced values as their figures', async () => {
  const { datasetId: source } = await importRows(
    [{ month: 'October', amount: 2250 }],
    { mode: 'create' },
    { workspaceId },
  );
  const id = add('Sales', 'Nothing yet');
  // The page context names the document on screen, which is how the edit below can speak of its
  // target simply as "document".
  const context = {
    ...toolContext({ workspaceId, pageContext: { entityType: 'artifact', entityId: id } }),
    workspaceId,
  };
  // Makes a sourced claim on the imported data and returns the first value inside the tool's
  // `place` object without its key; that value goes into the blocks as it is.
  const place = async (input: Record<string, unknown>) =>
    Object.values(
      ((await createSourcedClaimTool.execute({ source, ...input }, context)) as { place: object }).place,
    )[0] as unknown;
  const blocks = [
    {
      type: 'paragraph',
      content: [
        'We took ',
        await place({ kind: 'value', sql: 'SELECT amount FROM data', format: { kind: 'currency' } }),
      ],
    },
    await place({ kind: 'table', sql: 'SELECT * FROM data' }),
  ];
  // The blocks go in through the tool an agent would use, and before the page opens, so the editor
  // loads a document that already holds the sourced values.
  await documentTools
    .find(({ name }) => name === 'edit')!
    .execute({ target: 'document', patch: { operations: [{ op: 'insert_blocks', blocks }] } }, context);

  await open(`/artifacts/${id}`);
  // Nothing saves this text explicitly; the move itself has to take it along.
  await typeAfter('Nothing yet', ' from the fair');
  await press('More actions for Sales');
  await press('Move to Knowledge…', 'menuitem');
  await press('Move to Knowledge');
  await see('Moved “Sales” to Knowledge');

  const moved = getDb()
    .select()
    .from(knowledgeDocs)
    .all()
    .find(({ title }) => title === 'Sales');
  const text = markdownOf(moved!.content, 'blocknote');
  // In Knowledge the values are plain text: 2250 in currency format reads $2,250, and the table
  // query has become a Markdown row with October in it.
  for (const part of ['Nothing yet from the fair', 'We took $2,250', '| October |'])
    expect(text).toContain(part);
  // The move removes the document and its claims with it. The whole claims table can be expected
  // empty because no other test here creates any.
  expect([getArtifact(id), getDb().select().from(sourcedClaims).all()]).toEqual([undefined, []]);
});

test.each([
  [['From a template…', 'Leads'], 'Sample data'],
  [['Slide deck'], 'Speaker notes'],
])('New, %o opens ready for work', async ([entry = '', template], shown) => {
  await open('/artifacts');
  await press('New');
  await press(entry, 'menuitem');
  // The slide deck row has no second name, so `template` is undefined and no dialog is expected.
  if (template) await app.page.locator(`[role=dialog] ::-p-text(${template})`).click();
  // The awaited words may be visible text, a label or a placeholder, depending on the kind of
  // document, so one selector list covers all three.
  await app.page.waitForSelector(`::-p-text(${shown}), [aria-label="${shown}"], [placeholder="${shown}"]`);
});
