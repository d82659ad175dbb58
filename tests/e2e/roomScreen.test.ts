import { afterAll, beforeAll, expect, test } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { storeApiKey } from '#main/models/index.ts';
import { addAgent, addProgram, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { listProgramRoomRequests } from '#main/rooms/requests/index.ts';
import { skipRoomSetup } from '#main/rooms/setup/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ repliesForTurns: true });
  // Only the base URLs are passed on; the key goes into the store through `before` instead.
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: { ...Object.fromEntries(baseUrls), TAVRIN_ROOM_SETUP_INTERVIEW: '0' },
  });
  addAgent('penny');
  addProgram('orders');
  skipRoomSetup(WORKSPACE, 'orders');
  await openScreen(app.page, '/programs/orders');
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const FIELD = 'textarea[aria-label="Message the room"]';
const conversation = () => app.page.$eval('[role=log]', (log) => (log as HTMLElement).innerText);
const see = (text: string) => app.page.locator(`[role=log] ::-p-text(${text})`).wait();
const requests = () => listProgramRoomRequests(WORKSPACE, 'orders');

async function say(text: string): Promise<void> {
  await app.page.locator(FIELD).fill(text);
  // The locator waits for an enabled button, so the click cannot come before the form is ready to
  // send.
  await app.page.locator('form button[type=submit]:enabled ::-p-text(Send)').click();
}

const WORDS = Array.from({ length: 60 }, (_, index) => `word${index}`);

test('a request is watched live across a reload, stopped, and carried on by a message', async () => {
  const { page } = app;
  const reloaded = Promise.withResolvers<void>();
  // After word30 the stream hangs on a promise, so the reload is sure to fall in the middle of the
  // reply. The last pause keeps the request running after word59, which leaves something to stop.
  models.reply(...WORDS.flatMap((word, at) => [`${word} `, { pause: at === 30 ? reloaded.promise : 20 }]), {
    pause: 120_000,
  });
  await say('Which orders are open?');
  await see('word30');
  await page.locator(FIELD).fill('A thought for later');
  await page.reload();
  await see('word30');
  reloaded.resolve();
  await see('word59');
  expect((await conversation()).match(/word\d+/g)).toEqual(WORDS);
  expect(await page.$eval(FIELD, ({ value }) => value)).toBe('A thought for later');
  await expectAccessible(page);

  await page.locator('form button ::-p-text(Stop)').click();
  await see('Cancelled');
  await see('word59');

  models.reply('Counting the brass ', { pause: 120_000 });
  await say('Count the stock');
  await see('Counting the brass');
  // Index 0 is the cancelled request, index 1 the one now running.
  executionEngine.pauseRun(requests()[1]!.runId);
  await page.locator(`${FIELD}[placeholder^="Say how to go on"]`).wait();
  models.reply('Twelve sheets of brass.');
  await say('Only the brass');
  await see('Twelve sheets of brass.');
  await page.locator('[role=log] article[aria-busy=false] ::-p-text(Twelve sheets of brass.)').wait();

  // Two states, not three: the last message carried the paused request on instead of opening
  // another.
  expect(requests().map(({ state }) => state)).toEqual(['cancelled', 'completed']);
  expect(JSON.stringify(models.requests.map(({ body }) => body))).toContain('Only the brass');
  await expectAccessible(page);
});
