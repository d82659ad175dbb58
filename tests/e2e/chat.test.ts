import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeApiKey } from '#main/models/index.ts';
import { upsertSetting } from '#main/db/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ repliesForTurns: true });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({ signedIn: true, env: Object.fromEntries(baseUrls) });
  storeApiKey('anthropic', 'stand-in-key');
  // The window has looked for a key already.
  await app.page.reload();
  // Spent with the first answer, so that nothing but the chat asks the models.
  upsertSetting(DEFAULT_WORKSPACE_ID, 'monthly_budget_usd', '0.000001');
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const conversation = () => app.page.$eval('[role=log]', (log) => (log as HTMLElement).innerText);
const see = (text: string) => app.page.locator(`[role=log] ::-p-text(${text})`).wait();

async function say(text: string): Promise<void> {
  await app.page.locator('textarea').fill(text);
  await app.page.keyboard.press('Enter');
}

/**
 * From "word0 " to "word119 ". The space parts the words in the stream, and the number shows later
 * which one is lost, doubled or out of place.
 */
const WORDS = Array.from({ length: 120 }, (_, index) => `word${index} `);

test('an answer that is read across a reload is whole, and what is said meanwhile is told in it', async () => {
  const { page } = app;
  const queued = Promise.withResolvers<void>();
  // Each word is followed by a short pause, so that a reload falls into a running answer. After
  // word100 the answer holds until queued resolves, so "Only red ones" surely arrives before it is
  // over.
  models.reply(...WORDS.flatMap((word, index) => [word, { pause: index === 100 ? queued.promise : 40 }]));
  models.reply('Only the red ones, then.');
  await page.locator('textarea[aria-label="What should get done?"]').fill('Which signs are ready?');
  await page.keyboard.press('Enter');
  await see('word20');
  await page.reload();
  await see('word30');
  await say('Only red ones');
  await see('Queued');
  queued.resolve();
  await page.reload();
  await see('Only the red ones, then.');
  await page.locator('::-p-text(Show details)').wait();

  const told = await conversation();
  // The whole list is compared in order: a gap or a repeat at the seam of a reload would change
  // it.
  expect(told.match(/word\d+/g)).toEqual(WORDS.map((word) => word.trim()));
  for (const text of ['Which signs are ready?', 'Only red ones', 'Only the red ones, then.']) {
    // A text that stands there once splits the conversation into two parts, and 2 - 1 gives 1. The
    // text itself is in the pair so that a failure names it.
    expect([text, told.split(text).length - 1]).toEqual([text, 1]);
  }
  await page.reload();
  await see('Only the red ones, then.');
  // Polled, since the log fills again only after the reload.
  await expect.poll(conversation).toBe(told);
  await expectAccessible(page);
});

test('an answer that is stopped keeps what there was of it', async () => {
  const { page } = app;
  // The long pause keeps the answer open after its first words, so that Stop meets one that is
  // still running.
  models.reply('They are in the ', { pause: 60_000 }, 'shed.');
  await say('Where are they?');
  await see('They are in the');
  await expectAccessible(page);
  await page.locator('button ::-p-text(Stop)').click();
  await see('Stopped before this answer was finished.');
  expect(await conversation()).toContain('They are in the');
  await expectAccessible(page);
});

/**
 * Five times three cells make 15 columns, and the delimiter row in the answer below repeats its
 * cell 15 times to match. A table needs both to agree.
 */
const WIDE_ROW = `|${' Brackenmoor | $4,860.00 | 2026-01-05 |'.repeat(5)}`;
const CHART = 'https://lh3.googleusercontent.com/?d=secret';
const RICH_ANSWER = `# Late invoices
![Chart](${CHART})

- [x] Read the books
- [ ] Call them

${WIDE_ROW}
|${'-|'.repeat(15)}
${WIDE_ROW}

~~~
${'select * from invoices; '.repeat(20)}
~~~

That is all.`;

test('a rich answer fetches nothing, and it and its surroundings can be used at any size', async () => {
  const { page } = app;
  const fetched: string[] = [];
  const network = await page.createCDPSession();
  // Listening starts before the answer is asked for, so that no request it causes can be missed.
  network.on('Network.requestWillBeSent', ({ request }) => void fetched.push(request.url));
  await network.send('Network.enable');
  models.reply(RICH_ANSWER);
  // An address that nobody has named is taken out of an answer.
  await say(`Who is late? See ${CHART}`);
  await see('That is all.');
  // The image arrives as a link that bears its alternative text, and the address is not loaded for
  // it.
  await page.locator('[role=log] a::-p-text(Chart)').wait();
  await page.locator('button[aria-label=Reasoning]').click();
  await page.locator('aside[aria-label=Reasoning]').wait();
  await expectAccessible(page);
  expect(fetched.filter((url) => url.includes('secret'))).toEqual([]);

  await page.locator('textarea').fill('/todo');
  await page.locator('[role=option]').wait();
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  // The command opens a form in the log, and the focus has to land in its input without a click.
  await page.waitForFunction(() => document.activeElement?.matches('[role=log] input'));
  await expectAccessible(page);

  // In a window this narrow the list of chats is opened by a button and stands in a dialog.
  await page.setViewport({ width: 900, height: 600 });
  await page.locator('::-p-aria([name="Chats"][role="button"])').click();
  await page.locator('[role=dialog] aside').wait();
  await expectAccessible(page);
});
