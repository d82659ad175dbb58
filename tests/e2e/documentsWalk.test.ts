/** From a Word file and from an idea to files that open elsewhere, on the answers of `npm run dev:offline`. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyInput } from 'puppeteer-core';
import { afterAll, beforeAll, expect } from 'vitest';
import { requireArtifact } from '#main/documents/index.ts';
import { WIDE_PNG } from '#main/files/office/office.fixture.ts';
import { storeApiKey } from '#main/models/index.ts';
import { convertWithLibreOffice, printedText, testWithLibreOffice } from '../support/libreOffice.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { type ModelStandIns, startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/**
 * Source of the Word file. The struck price, the numbered list, the table and the picture are
 * looked for again in the exported files, and the underlined words should bring up the notice
 * after the Word export. The charset line keeps the accents in Café Müller readable in the
 * conversion.
 */
const QUOTE = `<meta charset="utf-8"><h1>Shopfront letters</h1>
<p>Sixteen <b>brass</b> letters for Café Müller</p>
<p>The price was <s>2,600</s> and holds for <u>30 days</u>.</p>
<h2>The work</h2><ol><li>Measure the front</li><li>Cast and polish</li></ol>
<table border="1"><tr><th>Item</th><th>Price</th></tr><tr><td>Letters</td><td>2,250</td></tr></table>
<p><img src="data:image/png;base64,${WIDE_PNG}" width="200" height="100"></p><p>We fit them on Friday</p>`;

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  // Must be up before the app starts, since its address goes into the app's environment.
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key-1111'),
    env: { ANTHROPIC_BASE_URL: models.baseUrls.anthropic },
    desktop: { pickSavePath: async ({ defaultName }) => join(app.dataDir, defaultName) },
  });
  await app.page.setViewport({ width: 1280, height: 800 });
});

// The app is stopped before the servers it calls.
afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Returns the locator without acting on it, so callers can click, fill or just wait.
 */
const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
/**
 * The buttons of a suggested edit sit inside the document, so the search is confined to the
 * editor.
 */
const pressInText = (name: string) => app.page.locator(`.bn-editor button::-p-text(${name})`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Matches text in an editable block only, so the same words in the chat or in a read-only view do
 * not count.
 */
const inText = (text: string) => `.bn-editor[contenteditable=true] .bn-inline-content ::-p-text(${text})`;
/**
 * Reads the document now open from the store, taking the id from the last part of the path; a
 * query string does not disturb it.
 */
const opened = () => requireArtifact(new URL(app.page.url()).pathname.split('/').at(-1) ?? '');

async function chord(key: KeyInput) {
  await app.page.keyboard.down('Control');
  await app.page.keyboard.press(key);
  await app.page.keyboard.up('Control');
}

async function typeAfter(text: string, typed: string) {
  await app.page.locator(inText(text)).click();
  await app.page.keyboard.press('End');
  await app.page.keyboard.type(typed);
}

/**
 * `:enabled` makes the click wait until the chat accepts a message again, which matters for the
 * second request. The line break sends it.
 */
async function askForEdit() {
  await app.page.locator('aside[aria-label=Chat] textarea:enabled').click();
  await app.page.keyboard.type('suggest an edit\n');
}

/**
 * Drops a file from disk at the middle of the 1280 by 800 window, through the DevTools protocol,
 * since a page script cannot supply a real path.
 */
async function drop(path: string) {
  const cdp = await app.page.createCDPSession();
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await cdp.send('Input.dispatchDragEvent', { type, x: 640, y: 400, data });
  }
}

/**
 * The save callback accepts the proposed name, so the file is expected under the document's name
 * in the data directory. That a file exists does not mean it is fully written, so reading waits
 * until no button is busy.
 */
async function exported(format: string): Promise<Buffer> {
  const file = `${opened().name}.${format}`;
  await press('Export');
  await app.page.locator(`[role=menuitem]::-p-text(".${format}")`).click();
  await expect.poll(() => existsSync(join(app.dataDir, file))).toBe(true);
  await app.page.waitForSelector('button[aria-busy]', { hidden: true });
  return readFileSync(join(app.dataDir, file));
}

testWithLibreOffice(
  'a Word file is edited by hand and by an agent, and a deck is made; both open elsewhere',
  async () => {
    const { page } = app;
    const [word] = await convertWithLibreOffice({ 'Quote.html': QUOTE }, 'docx:MS Word 2007 XML');
    writeFileSync(join(app.dataDir, 'Quote.docx'), word!);
    await openScreen(page, '/artifacts');
    // The drop is sent without waiting for any element, so the screen has to be ready beforehand.
    await named('New', 'button').wait();
    await drop(join(app.dataDir, 'Quote.docx'));
    await press('Keep file');
    await typeAfter('Café Müller', ', polished');

    // The owner types on while the agent thinks and while its proposal waits.
    await press('Chat');
    await askForEdit();
    // The request is under way and no suggestion is shown yet. Accepting it later must not undo
    // this typing, nor the words added in the list while it waits.
    await typeAfter('on Friday', ' at eight');
    await page.waitForSelector('.bn-editor [aria-label="Suggested edit"]');
    await typeAfter('Measure the front', ' twice');
    await pressInText('Accept');
    await see('I added a note at the top.');
    // The accepted text has to be ordinary editable content by now, no longer a suggestion.
    await page.waitForSelector(inText('In short'));

    // The second suggestion is turned down, so the exports may hold the agent's note once, from
    // the first round.
    await typeAfter('at eight', ' sharp');
    await askForEdit();
    await pressInText('Reject');
    await see('The document stays as it was.');
    // Saved explicitly, so that `exported` and the files start from a settled document.
    await chord('s');
    await see('Document saved');

    const docx = await exported('docx');
    await see('but not: underlining');
    const html = await exported('html');
    const pdf = await exported('pdf');

    await openScreen(page, '/artifacts');
    await press('New');
    await press('Draft with AI…', 'menuitem');
    await press('Slide deck');
    await named('What is it about, and who is it for?', 'textbox').fill('A review of the quarter');
    await press('Continue');
    await press('Write the slides');
    await press('Create deck');
    await press('Slide 2 What went well', 'option');
    // Control with the arrow moves the selected slide down one place: "What went well" goes from
    // second to third, which the order of titles at the end confirms.
    await chord('ArrowDown');
    await chord('s');
    await see('Document saved');
    const pptx = await exported('pptx');

    // The results come in the order of the entries: Word, HTML, deck. Printing all of them to PDF
    // lets one check read them like the app's own PDF.
    const printed = await convertWithLibreOffice(
      { 'word.docx': docx, 'page.html': html, 'deck.pptx': pptx },
      'pdf',
    );
    // Before the reversal the list is own PDF, Word, HTML, deck. Reversed, the deck comes first
    // and is split off, and the three versions of the quote remain in `texts`.
    const [deck, ...texts] = await Promise.all([pdf, ...printed].toReversed().map(printedText));
    for (const text of texts) {
      expect(text.match(/proposed by an agent/g)).toHaveLength(1);
      // Checks the order of the parts across line breaks, with loose spacing because the programs
      // lay out lists and tables differently. It also finds the owner's words typed before, during
      // and after the suggestions.
      expect(text).toMatch(
        /In short[^]*Café Müller, polished[^]*was 2,600 and[^]*1\.\s+Measure the front twice[^]*Letters\s+2,250[^]*Friday at eight sharp/,
      );
    }
    // The picture leaves no trace in the extracted text, so it is looked for in the PDF itself.
    // Latin-1 turns each byte into one character, which keeps binary data searchable.
    for (const file of [pdf, printed[0]!]) expect(file.toString('latin1')).toMatch(/\/Subtype ?\/Image/);
    // A form feed ends the text of each page, so five slides split into six parts and the last is
    // empty. The first line of a part is the slide's title.
    expect(deck?.split('\f').map((slide) => slide.trim().split('\n')[0])).toEqual([
      'The quarter in brief',
      'Where the time goes',
      'What went well',
      'The lesson',
      'Next steps',
      '',
    ]);
  },
);
