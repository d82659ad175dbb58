import { afterAll, beforeAll, expect, test } from 'vitest';
import { requireArtifact } from '#main/documents/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { readSlideContent } from '#shared/slides/index.ts';
import { parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { type ModelStandIns, startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({ signedIn: true, env: { ANTHROPIC_BASE_URL: models.baseUrls.anthropic } });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Name and role must both match. The name is put between quotes as it is, so it may not contain a
 * double quote.
 */
const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
const fill = (name: string, text: string) => named(name, 'textbox').fill(text);
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Takes the last part of the path: '/artifacts/abc' gives abc. The page must therefore have
 * reached the artifact before this is called, and each call reads the stored state afresh.
 */
const opened = () => requireArtifact(new URL(app.page.url()).pathname.split('/').at(-1) ?? '');

async function begin(kind: string, intent: string) {
  await openScreen(app.page, '/artifacts');
  await press('New');
  await press('Draft with AI…', 'menuitem');
  await press(kind);
  await fill('What is it about, and who is it for?', intent);
  await press('Continue');
}

test('a spreadsheet is made with the columns as the owner left them, once there is a key', async () => {
  await begin('Spreadsheet', 'Open quotes');
  await see('No LLM API key configured. Add one in Settings.');
  storeApiKey('anthropic', 'stand-in-key-1111');
  // Going back and on again repeats the request, now with a key. The intent is not typed again, so
  // the wizard has to have kept it.
  await press('Back');
  await press('Continue');
  await fill('Heading of column 1', 'Client');
  // The proposal starts as client, amount, a third column and accepted. Removing the third leaves
  // Client, Amount, Accepted; moving the second up gives Amount, Client, Accepted; the new column
  // goes to the end.
  await press('Remove column 3');
  await press('Move column 2 up');
  await press('Add column');
  await expectAccessible(app.page);
  await press('Create spreadsheet');
  // The message goes by itself while a slow computer draws the sheet.
  await Promise.all([see('Spreadsheet created'), see('Harbour Bakery')]);

  const [sheet] = parseSpreadsheetContent(opened().content).sheets;
  expect(opened().name).toBe('Open quotes');
  expect(sheet?.columns.map(({ headerName }) => headerName)).toEqual([
    'Amount',
    'Client',
    'Accepted',
    'New Column',
  ]);
  // The rows keep the keys of the proposal: renaming the heading to Client leaves 'customer' as it
  // was, and the added column has no value here.
  expect(sheet?.rows[0]).toEqual({ customer: 'Harbour Bakery', amount: 1240, accepted: true });
});

test('a document is asked about, outlined, drafted and smoothed', async () => {
  // Stored again here and in the next test, so that neither depends on the spreadsheet test having
  // run.
  storeApiKey('anthropic', 'stand-in-key-1111');
  await begin('Document', 'A proposal for shop signs');
  await press('The team', 'radio');
  await press('Make the outline');
  await fill('Name', 'Signs');
  await fill('Tone', 'Dry');
  // Puts 'Next steps' ahead of the section it followed, which the pattern at the end of the test
  // relies on.
  await press('Move section 3 up');
  await expectAccessible(app.page);
  await press('Approve and write');
  await see('All sections drafted');
  await see('Mark as final');
  expect(opened()).toMatchObject({ name: 'Signs', spec: { audience: 'The team', tone: 'Dry' } });

  // The reload drops what the page held in memory, so the smoothing starts from the document as it
  // was saved.
  await app.page.reload();
  await press('Ask AI');
  await press('Smooth the flow between sections', 'menuitem');
  await see('Smoothed with 2 edits');
  // The dot does not match a line break, so each .*\n stands for exactly one line. 'As said' must
  // open the text of the second section, and the headings must follow in the edited order.
  expect(plainTextOf(opened().content, 'blocknote')).toMatch(
    /Where we stand\n.*\nAs said.*\nNext steps\n.*\nWhat we/,
  );
});

test('a deck keeps its edited plan through an answer that was cut off', async () => {
  storeApiKey('anthropic', 'stand-in-key-1111');
  await app.page.setViewport({ width: 900, height: 600 });
  await begin('Slide deck', 'A review of the quarter');
  await fill('Name', 'Quarter');
  await press('Look', 'combobox');
  await press('Dark Tech', 'option');
  await fill('Title of slide 2', 'Good news');
  // Set before the button is pressed, so the first attempt meets it. The second attempt must
  // succeed with the same plan, whose name, look and slide title are checked at the end.
  models.reply('# The quarter', { cutOff: true });
  await press('Write the slides');
  await see('was cut off');
  await press('Back');
  await press('Write the slides');
  await press('Next slide');
  await press('Next slide');
  await expectAccessible(app.page);
  await press('Create deck');
  await see('Slide deck created');
  // The dot asks for a character after the slash, so the list at /artifacts does not pass;
  // opened() needs the id that follows.
  await app.page.waitForFunction(() => /artifacts\/./.test(location.pathname));

  const { presentation, convertedFromMarp } = readSlideContent(opened().content);
  expect([opened().name, convertedFromMarp, presentation.theme.id]).toEqual(['Quarter', false, 'dark-tech']);
  // Index 1 is slide 2, whose title was edited. In its JSON the colour has to come after that
  // title.
  expect(JSON.stringify(presentation.slides[1])).toMatch(/Good news.*#7DD3FC/);
});
