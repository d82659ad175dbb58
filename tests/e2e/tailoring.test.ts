/*
 * Checks that text proposed by a model stays apart from the owner's text until it is accepted. The
 * tests act in the editor and then read the artifact in the main process, comparing the draft, the
 * saved content and what is on screen. The artifact is found through the page's address, so the
 * helpers also follow the app to a copy it creates itself. Model requests go to a local server
 * whose answers repeat what was asked, which lets the assertions recognise them.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createArtifact, requireArtifact } from '#main/documents/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { NewArtifactSchema, plainTextOf } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { type ModelStandIns, startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key-1111'),
    env: { ANTHROPIC_BASE_URL: models.baseUrls.anthropic },
    desktop: { pickFiles: async () => [join(app.dataDir, 'Quote.md')] },
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
/**
 * Looks inside the editor, so a button with the same text elsewhere on the page isn't pressed.
 */
const pressInText = (name: string) => app.page.locator(`.bn-editor button::-p-text(${name})`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (path: string) => openScreen(app.page, path);
/**
 * The last part of the path is the artifact's id. The page must therefore be showing an artifact
 * when this is called.
 */
const opened = () => requireArtifact(new URL(app.page.url()).pathname.split('/').at(-1) ?? '');
/**
 * Reads the saved content and not the draft, so text appears here only once it has been saved.
 */
const storedText = () => plainTextOf(opened().content, 'blocknote');

async function typeAfter(text: string, typed: string) {
  // Requires an editable editor, so the click waits while the text is still locked. An empty
  // second argument just places the caret at the end of the line.
  await app.page.locator(`.bn-editor[contenteditable=true] .bn-inline-content::-p-text(${text})`).click();
  await app.page.keyboard.press('End');
  await app.page.keyboard.type(typed);
}

test('proposals stay out of the draft, take none of the text along, and what is accepted outlasts a save', async () => {
  const { page } = app;
  const content = 'Sixteen letters\n\nOn Friday';
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Letters', type: 'document', content }),
  );
  await open(`/artifacts/${id}`);
  // The slash command is typed straight after the text. Choosing it removes the command but leaves
  // the space before it, which the pattern further down expects.
  await typeAfter('Sixteen letters', ' of brass /continue');
  await see('Pick up from where you left off');
  await page.keyboard.press('Enter');
  await see('A stand-in was asked: Continue');
  expect(opened().draftContent).toBeNull();

  // Tab would hang the paragraph under the proposal.
  await typeAfter('On Friday', '');
  await page.keyboard.press('Tab');
  await typeAfter('On Friday', ' at eight');
  await expect.poll(() => opened().draftContent).toContain('On Friday at eight');
  // The typed words are stored while the proposal is still open, and neither the proposal's block
  // type nor its text may come along.
  expect(opened().draftContent).not.toMatch(/aiGhost|stand-in/);
  await pressInText('Accept');
  // Accepting saves without a further key press. The answer has to fill exactly one line between
  // the two paragraphs, and the second must still start a line of its own.
  await expect.poll(storedText).toMatch(/^Sixteen letters of brass \nA stand-in.*\nOn Friday at eight/);

  await typeAfter('On Friday', ' /translate');
  await see('Render this block in another language');
  await page.keyboard.press('Enter');
  // The language field takes the focus by itself; typing before that would put the word into the
  // document.
  await page.waitForSelector('[aria-label=Language]:focus');
  await page.keyboard.type('Polish\n');
  await see('following text to Polish');
  await pressInText('Accept');
  // The translation follows the continuation directly, where the paragraph about Friday stood, so
  // it has replaced that block.
  await expect.poll(storedText).toMatch(/continuation\.\nA stand-in was asked: Translate/);

  // The next steps need the accepted text to be back in an editor that can be typed in.
  await page.waitForSelector('.bn-editor[contenteditable=true] .bn-inline-content::-p-text(Polish)');
  await press('Chat');
  await page.locator('aside[aria-label=Chat] textarea').click();
  await page.keyboard.type('suggest an edit\n');
  await page.waitForSelector('.bn-editor [aria-label="Suggested edit"]');
  await expectAccessible(page);
  await pressInText('Accept');
  // The edit goes to the top and must leave the results of both earlier proposals in place. The
  // class [^] also matches line breaks, unlike the dot.
  await expect.poll(storedText).toMatch(/^In short\n[^]*of brass[^]*Polish/);
  expect(opened().content).not.toMatch(/aiGhost|copilotEdit/);
  await page.waitForSelector('.bn-inline-content::-p-text(In short)');
});

test('an empty document is written from a prompt', async () => {
  const { page } = app;
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Blank', type: 'document', content: '' }),
  );
  await open(`/artifacts/${id}`);
  // There is no text to click on yet, so the empty block itself is the target.
  await page.locator('.bn-editor[contenteditable=true] .bn-block-content').click();
  await page.keyboard.type('/ask');
  await page.locator('::-p-text(Generate from a free-text prompt)').click();
  await page.waitForSelector('[aria-label="What should be written?"]:focus');
  await page.keyboard.type('A greeting\n');
  await pressInText('Accept');
  await page.waitForSelector('.bn-inline-content::-p-text(A greeting)');
  // Compared in full, so neither the slash command nor an empty paragraph may be left over.
  expect(storedText()).toBe('A stand-in was asked: A greeting');
});

test('a copy is tailored to requirements while the owner types, and its matrix tells the outcome', async () => {
  const { page } = app;
  // This is the path that the file picker returns, so the file must exist before the import is
  // pressed.
  writeFileSync(join(app.dataDir, 'Quote.md'), '# Shopfront letters\n\nThe price holds for 30 days');
  await open('/artifacts');
  await press('New');
  await press('Tailor a document…', 'menuitem');
  await press('Import a file…');
  await see('Imported Quote as your base document');
  // Each line becomes a requirement and is numbered in order, so Night work is R-4.
  await named('Requirements', 'textbox').fill(
    'Five year warranty\nThe price holds\nTwo pages at most\nNight work',
  );
  await press('Analyze');
  // Clears the checkbox, which leaves R-1 to R-3 for the copy.
  await press('R-4 Night work', 'checkbox');
  await expectAccessible(page);
  await press('Create tailored copy');

  await see('We meet this: Five year warranty');
  // Turning down the first wording brings a second one for the same requirement.
  await pressInText('Reject');
  await see('Put another way: Five year warranty');
  // Typed while the second proposal is still open. The draft has to take these words without
  // taking the proposal.
  await typeAfter('The price holds', ' only');
  await expect.poll(() => opened().draftContent).toContain('days only');
  expect(opened().draftContent).not.toContain('warranty');
  await expectAccessible(page);
  await pressInText('Accept');
  await expect.poll(storedText).toMatch(/days only\nFive year warranty\nPut another way/);
  // Once its proposal is accepted, no suggestion block may remain on the page.
  await page.waitForSelector('[data-content-type=tailorSuggestion]', { hidden: true });

  // R-1 was settled by the accepted text. Marking R-2 and R-3 by hand brings the matrix to 3
  // compliant with nothing left over.
  await press('Covered: R-2');
  await press('I checked it: R-3');
  await press('Export compliance matrix');
  await press('Open');
  await see('3 compliant, 0 to verify, 0 outstanding.');
});
