/*
 * These tests check that a document's text survives whatever happens around it: a reload, a write
 * by an agent, an AI rewrite, undo, and an outline drafted in two runs. The page talks to local
 * model servers whose answers name the part they were asked for, so the stored text shows which
 * request wrote what. `agentWrites` changes the store behind the page's back, while `storedText`
 * reads what was really saved. `silentOn` is switched during the outline test to make one section
 * fail and later succeed.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb } from '#main/db/index.ts';
import { createArtifact, requireArtifact, writeArtifactContent } from '#main/documents/index.ts';
import { eventBus, markdownToDocument } from '#main/lib/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { markdownOf, NewArtifactSchema } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;
/** What the model has nothing to say about. */
let silentOn: string | undefined;

beforeAll(async () => {
  models = await startModelStandIns({
    // A request containing "Now write section 2" is answered with "Words for section 2."; one
    // without such a phrase counts as the summary. The subject named in `silentOn` gets a single
    // blank, which the app has to treat as no text at all.
    answer: ({ body }) => {
      const subject = /Now write (section \d)/.exec(JSON.stringify(body))?.[1] ?? 'the summary';
      return [subject === silentOn ? ' ' : `Words for ${subject}.`];
    },
  });
  // Of the servers' settings, just the base addresses are handed on, so that the app sends its
  // model requests there.
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key-1111'),
    env: Object.fromEntries(baseUrls),
  });
});

afterAll(async () => {
  // The app goes first, so that it does not call model servers that are already gone.
  await app.stop();
  await models.stop();
});

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (path: string) => openScreen(app.page, path);
/**
 * Stored content is in the editor's block format; as Markdown it can be compared with plain
 * strings and patterns.
 */
const storedText = (id: string) => markdownOf(requireArtifact(id).content, 'blocknote');

/**
 * Writes past the open page and then emits the event. The event must follow the write, so that a
 * listener that reads the document in response finds the new text.
 */
function agentWrites(artifactId: string, markdown: string) {
  writeArtifactContent(getDb(), artifactId, { content: JSON.stringify(markdownToDocument(markdown)) });
  eventBus.emit({ type: 'artifact.updated', artifactId });
}

async function typeAfter(text: string, typed: string) {
  await app.page.locator(`.bn-editor[contenteditable=true] ::-p-text(${text})`).click();
  await app.page.keyboard.press('End');
  await app.page.keyboard.type(typed);
}

test('what the owner types outlasts a reload, an agent and a rewrite', async () => {
  const { page } = app;
  await open('/artifacts/new?folder=Quotes');
  await page.locator('.bn-editor').click();
  // "# " at the start of a line turns it into a heading, and the line break begins a paragraph.
  // The heading becomes the document's name, and the four words in both lines make up the count
  // expected below.
  await page.keyboard.type('# Bakery quote\nSixteen letters');
  await page.waitForSelector('h1::-p-text(Bakery quote).sr-only');
  await press('Save');
  await see('Saved · 4 words');
  // The page began at /artifacts/new; after the first save its address ends in the new document's
  // id.
  const id = page.url().split('/').at(-1)!;
  expect(requireArtifact(id)).toMatchObject({ name: 'Bakery quote', folder: 'Quotes' });

  agentWrites(
    id,
    '# Bakery quote\n\nSixteen brass letters\n\n## When\n\n- On *Friday*\n- At [eight](https://example.com)\n\n| Item | Price |\n|---|---|\n| Letters | 2250 |\n\n```js\nconst total = 2250;\n```',
  );
  await typeAfter('Sixteen brass letters', ', polished');
  // Nothing has been saved since the typing, so the words can come back only from a draft kept
  // outside the stored document. "Not saved" confirms that they did not slip into the store.
  await page.reload();
  await see('Sixteen brass letters, polished');
  await see('Not saved');

  agentWrites(id, 'Quite another text');
  await see('This document was changed while you were editing');
  // Typing must stay possible while the conflict is open, and the version kept must include these
  // words too.
  await typeAfter('polished', ' by hand');
  await expectAccessible(page);
  await press('Keep my version');
  await expect.poll(() => storedText(id)).toContain('letters, polished by hand');

  await typeAfter('by hand', ' twice');
  await press('Ask AI');
  await press('Add a summary', 'menuitem');
  await see('Words for the summary.');
  // `[^]*` also crosses line breaks, so the pattern fixes the order of heading, owner's text and
  // summary. The end anchor allows nothing after the summary.
  await expect
    .poll(() => storedText(id))
    .toMatch(/^# Bakery quote[^]*by hand twice[^]*## Summary\s+Words for the summary\.\s*$/);
  // The editor has to be writable again and the rewrite saved before the next keystrokes.
  await page.waitForSelector('.bn-editor[contenteditable=true]');
  await see('Saved ·');

  // The rewrite is one step back, like any other edit.
  await typeAfter('twice', '');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.waitForSelector('::-p-text(Words for the summary.)', { hidden: true });
  await see('by hand twice');

  // The picture is drawn in the page and handed over in a made-up paste event, so the test does
  // not touch the system clipboard.
  await page.$eval('.bn-editor', async (editor) => {
    const canvas = new OffscreenCanvas(80, 20);
    canvas.getContext('2d')?.fillRect(0, 0, 80, 20);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'sign.png', { type: 'image/png' }));
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  // A natural width of 80 matches the canvas, so the image was really loaded; an element with a
  // broken source would report 0.
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.bn-editor img')?.naturalWidth === 80,
  );

  await press('Add tag');
  await page.locator('::-p-aria(New tag)').fill(' shopfront ');
  await page.keyboard.press('Enter');
  // The blanks around the tag are trimmed before it is stored.
  await expect.poll(() => requireArtifact(id).tags).toEqual(['shopfront']);

  await press('Ask AI');
  await press('Transform with a prompt…', 'menuitem');
  await page.locator('::-p-aria(What should change?)').fill('Shorter');
  await page.locator('::-p-text(Work on a copy)').click();
  await press('Transform');
  // Undo had removed these words from the original, so seeing them again means the copy is on
  // screen. Only then are the address and the untouched original checked.
  await page.waitForSelector('.bn-editor ::-p-text(Words for the summary.)');
  expect(page.url()).not.toContain(id);
  expect(storedText(id)).toContain('by hand twice');
});

test('an outline is put in order and written section by section', async () => {
  const sections = ['Price', 'Offer'].map((title, order) => ({
    id: title,
    title,
    description: 'What it is about',
    status: 'pending',
    order,
  }));
  const { id } = createArtifact(
    NewArtifactSchema.parse({
      workspaceId,
      name: 'Plan',
      type: 'document',
      content: '',
      lifecycle: 'outline',
      outline: { sections },
    }),
  );
  await open(`/artifacts/${id}`);
  // Price starts at order 0 and Offer at 1; after the move Offer is section 1 and Price section 2.
  await press('Move Offer up');
  await see('1. Offer');
  // Set before the page opens, because `autodraft=1` starts the writing by itself. Section 1 gets
  // its text, and section 2, now Price, comes back blank.
  silentOn = 'section 2';
  await open(`/artifacts/${id}?autodraft=1`);
  await see('could not be finished');
  // The addition shows whether the second run leaves a finished section alone; the pattern below
  // expects it still in its place.
  await typeAfter('Words for section 1.', ' And mine.');
  silentOn = undefined;
  await press('Write');
  await see('All sections drafted');
  await app.page.waitForSelector('.bn-editor ::-p-text(Words for section 2.)');
  expect(storedText(id)).toMatch(
    /## Offer\s+Words for section 1\. And mine\.\s+## Price\s+Words for section 2\./,
  );
  await press('Mark as final');
  await app.page.waitForSelector('[aria-current=step] ::-p-text(Final)');
});
