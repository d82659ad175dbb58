/** The ways in which what the owner has typed could be lost. */
import Sqlite from 'better-sqlite3';
import { sql } from 'drizzle-orm';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { getDb, getSqlite } from '#main/db/index.ts';
import { createArtifact, documentTools, requireArtifact } from '#main/documents/index.ts';
import { addKnowledgeDoc, getKnowledgeDoc, writeKnowledgeDocContent } from '#main/knowledge/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { markdownOf, NewArtifactSchema } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { type ModelStandIns, startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/**
 * Both are shared by all tests here. The last test may put a new app in place of the first, and
 * afterAll stops whichever is current.
 */
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({ signedIn: true, env: { ANTHROPIC_BASE_URL: models.baseUrls.anthropic } });
  await app.page.setViewport({ width: 1280, height: 800 });
  storeApiKey('anthropic', 'stand-in-key-1111');
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Matches text only once the editor can be edited. With several paragraphs, a click goes to the
 * first.
 */
const TEXT = '.bn-editor[contenteditable=true] .bn-inline-content';
const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Returns a polling assertion, not a value: it must be followed by a matcher and awaited, or it
 * checks nothing.
 */
const stored = (id: string, field: 'content' | 'draftContent') =>
  expect.poll(() => requireArtifact(id)[field]);

/**
 * Creates the artifact directly in the main process and then loads its page in full. The name
 * falls back to the type, which is why a note's tab is closed with "Close note".
 */
async function openNew(type: string, content: string, name = type): Promise<string> {
  const { id } = createArtifact(NewArtifactSchema.parse({ workspaceId, name, type, content }));
  await app.page.goto(new URL(`/artifacts/${id}`, app.page.url()).href);
  return id;
}

async function save() {
  await app.page.keyboard.down('Control');
  await app.page.keyboard.press('s');
  await app.page.keyboard.up('Control');
}

async function typeIn(selector: string, text: string) {
  await app.page.locator(selector).click();
  // The click lands somewhere within the line, so End is needed to type after the text. The grid
  // cell and the slide text are typed into as they are.
  if (selector === TEXT) await app.page.keyboard.press('End');
  await app.page.keyboard.type(text);
}

// Each row gives the type, the starting content, the place to type in and the agent's operation.
// The operations touch another spot than the typing, so both changes can be kept.
test.each([
  ['document', 'Signs', TEXT, { op: 'insert_blocks', blocks: [{ type: 'paragraph', content: 'Theirs' }] }],
  [
    'spreadsheet',
    '',
    '.ag-row[row-index="0"] [col-id="0"]',
    { op: 'set_cells', sheet: 'Sheet1', row: 3, values: { A: 'Theirs' } },
  ],
  [
    'slides',
    '# Signs',
    '[data-canvas] [data-element] ::-p-text(Signs)',
    { op: 'add_slide', newSlideId: 'Theirs' },
  ],
])(
  'an agent writes in the middle of a word, and the %s keeps both',
  async (target, content, place, operation) => {
    const id = await openNew(target, content);
    await typeIn(place, 'hand');
    // The agent must find the half-typed word in the stored draft, so its write waits until the
    // draft has it.
    await stored(id, 'draftContent').toContain('hand');
    const result = await documentTools
      .find(({ name }) => name === 'edit')!
      .execute(
        { target, patch: { artifactId: id, operations: [operation] } },
        { ...toolContext({ workspaceId }), workspaceId },
      );
    expect(result).toMatchObject({ applied: 1 });
    // An added slide has no text to look for. It shows as a second option beside the first one in
    // the list.
    await app.page.waitForSelector(
      target === 'slides' ? '[role=option] ~ [role=option]' : '::-p-text(Theirs)',
    );
    // Typed without a new click: the agent's change must not have taken the focus or moved the
    // caret, or the two halves wouldn't join up to "handmade".
    await app.page.keyboard.type('made');
    await save();
    await stored(id, 'content').toContain('handmade');
    expect(requireArtifact(id).content).toContain('Theirs');
  },
);

test('an agent writes in the middle of a sentence, and a knowledge document keeps both', async () => {
  const { id } = addKnowledgeDoc({ workspaceId, title: 'Prices', content: 'Letters\n\nDelivery' });
  // Read anew on each call, so polling sees later writes.
  const content = () => getKnowledgeDoc(id)?.content ?? '';
  const text = () => markdownOf(content(), 'blocknote');
  await app.page.goto(new URL(`/knowledge?doc=${id}`, app.page.url()).href);
  await typeIn(TEXT, ' of brass');
  // Builds on whatever is stored at this moment, which may not include the words just typed. The
  // editor has to bring the two together either way.
  writeKnowledgeDocContent(getDb(), id, { content: content().replace('Delivery', 'Delivery costs 5') });
  await app.page.keyboard.type(', polished');
  await save();
  // Compared in full, so a doubled or dropped piece from either side would fail.
  await expect.poll(text).toBe('Letters of brass, polished\n\nDelivery costs 5');
  await see('Delivery costs 5');
  // The caret must still be at the end of the first line after the merge. No save is pressed this
  // time, so the text has to be stored by itself.
  await app.page.keyboard.type(' twice');
  await expect.poll(text).toBe('Letters of brass, polished twice\n\nDelivery costs 5');
});

test('on a full disk neither the tab nor the window closes unasked, and the text is stored once there is room', async () => {
  const { page } = app;
  // dispatchEvent returns false when a listener has called preventDefault, which is how a page
  // asks to be kept open. So true means that the page would close unasked.
  const mayLeave = () => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  // Called in the test and again when it finishes; "if exists" lets the second call pass.
  const makeRoom = () => void getDb().run(sql`drop trigger if exists disk_full`);
  const id = await openNew('note', 'Signs');
  // Registered before the trigger exists, so a failing test can't leave later ones unable to store
  // anything.
  onTestFinished(makeRoom);
  // Makes every update of an artifact fail with the message of a full disk. Inserts still work,
  // and the trigger is temporary, so it belongs to this connection and isn't written to the data
  // file.
  getDb().run(
    sql`create temp trigger disk_full before update on artifacts begin select raise(abort, 'database or disk is full'); end`,
  );
  await typeIn(TEXT, ' of brass');
  await see('only in this window');
  await press('Close note');
  // The save fails, so the tab has to stay open with its text, next to an error message.
  await press('Save and close');
  await page.waitForSelector('[data-sonner-toast][data-type=error]');
  await see('Signs of brass');
  expect(await mayLeave()).toBe(false);
  await page.locator('nav ::-p-aria([name="Default Project"][role="button"])').click();
  // Quitting from the menu is a separate way out and must ask as well.
  await press('Quit Tavrin', 'menuitem');
  await see('Quit and lose your changes?');
  await press('Cancel');

  makeRoom();
  // Nothing is typed after room is made, so the waiting text has to be stored by a retry of the
  // app's own.
  await stored(id, 'draftContent').toContain('of brass');
  await expect.poll(mayLeave).toBe(true);
});

test('a draft stays with its document through another tab, a move and another workspace', async () => {
  // Has its own name, so that its tab can be told from the second document's.
  const other = await openNew('document', 'Lamps', 'Lighting');
  await typeIn(TEXT, ' of glass');
  await stored(other, 'draftContent').toContain('glass');
  const id = await openNew('document', 'Signs');
  await typeIn(TEXT, ' of brass');
  // Sent from the page while the document is open. Typing goes on without a click, so the move
  // must not reset the editor.
  await callFromPage(app.page, 'mutation', 'artifacts.update', { id, folder: 'Quotes' });
  await app.page.keyboard.type(', polished');
  // Switches tabs right after the last key, before the draft is known to be stored. The final
  // check of this document shows whether those words were kept.
  await app.page.locator(`[aria-label="Open documents"] ::-p-text(Lighting)`).click();
  await see('Lamps of glass');
  await typeIn(TEXT, ', blown');

  await app.page.locator('nav ::-p-aria([name="Default Project"][role="button"])').click();
  await app.page.locator('::-p-aria(New workspace)').click();
  await named('Name', 'textbox').fill('Trade fair');
  await press('Create workspace');
  await named('Trade fair', 'button').wait();
  // These words were typed just before the workspace changed, and must have reached the document
  // they were typed in.
  await stored(other, 'draftContent').toContain('Lamps of glass, blown');

  // The address belongs to the first workspace while the new one is open, so the app has to switch
  // back by itself.
  await app.page.goto(new URL(`/artifacts/${id}`, app.page.url()).href);
  await named('Default Project', 'button').wait();
  await typeIn(TEXT, ' twice');
  await save();
  await stored(id, 'content').toContain('Signs of brass, polished twice');
});

test('the wizard asks before it drops an edited plan', async () => {
  await app.page.goto(new URL('/artifacts', app.page.url()).href);
  await press('New');
  await press('Draft with AI…', 'menuitem');
  await press('Slide deck');
  await named('What is it about, and who is it for?', 'textbox').fill('A review of the quarter');
  await press('Continue');
  // This edit makes the plan worth asking about, and its wording is looked for in the request at
  // the end.
  await named('Title of slide 2', 'textbox').fill('Good news');
  await press('Cancel');
  await named('Keep working', 'button').click();
  await press('Write the slides');
  await press('Next slide');
  await press('Cancel');
  await press('Discard');
  await app.page.waitForSelector('[role=dialog]', { hidden: true });
  // The last model request carries the changed title, so the slides were written from the edited
  // plan and not from the first proposal.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Good news');
});

test.each([
  ['the system ends Tavrin', () => app.tavrin.stop()],
  ['the window closes', () => app.page.close({ runBeforeUnload: true })],
])('the last keys before %s are kept', async (_, end) => {
  // The case before has ended the application, so the next one needs a new app. No model is called
  // here, so it gets no base URL.
  if (!app.tavrin.window()) app = await testApp({ signedIn: true });
  const id = await openNew('document', 'Signs');
  await typeIn(TEXT, ' of brass');
  // Asked for while the app still runs, as the file is opened again after the end.
  const { name: dataFile } = getSqlite();
  // Follows the typing without waiting for a draft, so the app must store the last keys while it
  // closes.
  await end();
  // The application ends with its window, so its data is read from the file.
  const readDraft = () => {
    // Opened read-only for each attempt and closed again, so that no handle stays behind between
    // polls. The pluck call yields the column's value instead of a row.
    const file = new Sqlite(dataFile, { readonly: true });
    try {
      return file.prepare('SELECT draft_content FROM artifacts WHERE id = ?').pluck().get(id);
    } finally {
      file.close();
    }
  };
  await expect.poll(readDraft).toContain('Signs of brass');
});
