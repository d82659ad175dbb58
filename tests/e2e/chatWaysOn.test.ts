/*
 * Follows a chat through what can hold it up: a question, an approval, a stop, a failed call and a
 * full disk. Some tests script the next answer with models.reply, while the others send a word
 * such as "approval" and leave the answer to answerFriendly. The app is shared, so a test goes on
 * in the chat that is open unless it calls beginChat. Most waits poll the text of a part of the
 * page, which lets them check order and absence as well as presence.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getSqlite, upsertSetting } from '#main/db/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ repliesForTurns: true, answer: answerFriendly });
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

const CHATS = 'aside[aria-label=Chats]';
const textOf = (selector: string) => app.page.$eval(selector, (element) => element.textContent);
const soon = (selector: string) => expect.poll(() => textOf(selector));
/**
 * Compares with the text of the whole log, so a phrase is found even when it runs across several
 * elements.
 */
const see = (text: string) => soon('[role=log]').toContain(text);
const press = (name: string) => app.page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
/**
 * An answer is running for as long as "Stop" can be read in the main part. The lookahead lets
 * "Stopped" pass, which stays in the log after an answer was cut off.
 */
const isIdle = () => soon('main').not.toMatch(/Stop(?!ped)/);

async function say(text: string): Promise<void> {
  await app.page.locator('textarea').fill(text);
  await app.page.keyboard.press('Enter');
}

async function beginChat(): Promise<void> {
  await press('New chat');
  await app.page.locator('[role=menuitem] ::-p-text(New chat)').click();
  // Waits until no chat in the list is marked as the current one. Without this the next message
  // could still go to the old chat.
  await app.page.locator(`${CHATS}:not(:has([aria-current]))`).wait();
}

test('what waits for the owner is flagged outside its chat, and a no is shown as one', async () => {
  const { page } = app;
  await page.locator('textarea[aria-label="What should get done?"]').fill('question');
  await page.keyboard.press('Enter');
  await see('Which lettering');
  await expectAccessible(app.page);
  await beginChat();
  await say('approval');
  await see('Want changes instead? Choose Not now');
  expect(await page.$eval('textarea', ({ placeholder }) => placeholder)).toContain('waits for your answer');
  // Text content has no gap between a badge and the title after it, hence "Approvalapproval". The
  // pattern also fixes the order: the later chat stands above the earlier one.
  await soon(CHATS).toMatch(/Approvalapproval.*Questionquestion/);
  await soon('[data-tour=nav-home]').toContain('2 waiting on you');
  await expectAccessible(app.page);
  await page.locator('[data-tour=nav-home]').click();
  // The same decision can be seen on the home screen, outside its chat.
  await page.locator('main article ::-p-text(Start the workflow)').wait();
  await expectAccessible(app.page);
  await page.locator('a[href="/?view=chat"]').click();
  await page.locator(`${CHATS} button[title=approval]`).click();

  await press('Not now');
  await see('Understood, I left it.');
  await soon(CHATS).not.toContain('Approval');
  await isIdle();
  // After a reload the refusal can no longer come from what the page had in memory.
  await page.reload();
  await see('You declined Run workflow');
  await expectAccessible(app.page);
  // Two were waiting. The approval has been answered, and the question of the first chat is still
  // open.
  await soon('[data-tour=nav-home]').toContain('1 waiting on you');
});

test('"Allow everything in this answer" ends with that answer', async () => {
  await say('approval');
  await press('Allow everything in this answer');
  await see('You approved it.');
  // The permission lasts as long as the answer, so the next message may only be sent once that is
  // over.
  await isIdle();
  await say('approval');
  // The press waits for its button, so it also proves that the owner is asked again.
  await press('Not now');
  await isIdle();
});

test('a half answer stands under its own question, and what was queued is marked as not sent', async () => {
  await beginChat();
  // The answer stalls after its first words, which leaves time to queue a message and then to
  // press Stop.
  models.reply('They are in the ', { stall: true });
  await say('Where are they?');
  await see('They are in the');
  await say('Order ten more');
  await see('Queued');
  await press('Stop');
  // The s flag lets the dots cross line breaks, and the $ demands that "Not sent" is the last
  // thing in the log.
  await soon('[role=log]').toMatch(/Where are they\?.*They are in the.*Stopped.*Order ten moreNot sent$/s);
  await expectAccessible(app.page);
});

test('an answer that failed can be asked for again with one press', async () => {
  models.reply({ fail: 'outOfCredit' });
  await say('How many are left?');
  await see('no credit left');
  await expectAccessible(app.page);
  models.reply('Seven are left.');
  await press('Try again');
  await see('Seven are left.');
  // The new request has to carry the old question, since the owner does not type it again.
  expect(models.requests.at(-1)?.prompt).toContain('How many are left?');
  expect(await textOf('[role=log]')).not.toContain('Try again');
  await isIdle();
});

test('an answer that a full disk cannot take stays on the screen with a warning, until it is saved', async () => {
  const store = getSqlite();
  const pages = (name: string) => Number(store.pragma(name, { simple: true }));
  // Larger than the space that is left. With 10 free pages of 4096 bytes this makes 30 * 4096 =
  // 122,880 characters, while the limit below leaves room for those 10 pages and 5 new ones.
  const moreThanFits = 'x'.repeat((pages('freelist_count') + 20) * pages('page_size'));
  store.pragma(`max_page_count = ${pages('page_count') + 5}`);
  models.reply({ thinking: [moreThanFits] }, 'All seven are red.');
  await say('Which colour?');
  await soon('[role=log]').toMatch(/All seven are red\..*not saved yet/s);
  await expectAccessible(app.page);
  // With room again, the answer has to be saved without anything done by the owner. The warning
  // goes first, and the reload then shows that the answer was stored.
  store.pragma('max_page_count = 1000000');
  await soon('[role=log]').not.toContain('not saved yet');
  await app.page.reload();
  await see('All seven are red.');
});
