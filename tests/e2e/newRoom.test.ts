import { afterAll, beforeAll, expect, test } from 'vitest';
import { setProgramFlag } from '#main/lib/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { getProgramCharter } from '#main/rooms/definitions/index.ts';
import { listProgramRoomResponsibilities } from '#main/rooms/jobs/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: models.env,
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const see = (text: string, within = 'body') => app.page.locator(`${within} ::-p-text(${text})`).wait();
const press = (text: string, within = 'main') => app.page.locator(`${within} ::-p-text(${text})`).click();
const fill = (name: string, text: string) =>
  app.page.locator(`::-p-aria([name="${name}"][role="textbox"])`).fill(text);

async function openedRoom(): Promise<string> {
  await app.page.locator('::-p-aria([name="Message the room"])').wait();
  return app.page.evaluate(() => location.pathname.replace('/programs/', ''));
}

test('rooms are made from a sentence, from a reviewed plan and from a pack, and the rail lists them', async () => {
  const { page } = app;
  await press('Rooms', 'nav a');
  await see('Use this room');
  await press('New room');
  await fill('What should this room look after?', 'Keep an eye on my stocks and their news');
  await press('Create room');
  await see('There is a ready-made room for this');
  await expectAccessible(page);
  await press('Show it');
  await press('Add Stock Watch');
  await see('before it can run', '[aria-label="Finish setup"]');
  await expectAccessible(page);
  // The focus has gone on to the next step, so that a second Enter installs nothing again.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Open room');
  await page.keyboard.press('Enter');
  expect(await openedRoom()).toBe('stock-watch');

  await press('New room', 'nav');
  await fill('What should this room look after?', 'Track our sign orders');
  await press('Create room');
  await openedRoom();
  await see('What should I look at first?');

  setProgramFlag(workspaceId, 'programs.roomSetupInterview', false);
  await page.reload();
  await press('New room', 'nav');
  await fill('What should this room look after?', 'Follow up on open quotes');
  await press('Draft my room');
  await see('Review your room');
  await page.reload();
  await fill('Room name', 'Quotes');
  await press('New teammate', 'main button');
  await expectAccessible(page);
  await press('Continue');
  await fill('Something else for New Teammate 2', 'Thank those who ordered');
  await page.keyboard.press('Enter');
  await expectAccessible(page);
  await press('Continue');
  await see('has everything that it needs');
  await press('Start room');
  const programId = await openedRoom();
  expect(listProgramRoomResponsibilities(workspaceId, programId)).toContainEqual(
    expect.objectContaining({ title: 'Thank those who ordered', status: 'active' }),
  );

  await page.locator('nav a::-p-text(Quotes), nav a ::-p-text(Quotes)').hover();
  await page.locator('nav [aria-label="Quotes options"]').click();
  await press('Pause room', '[role=menu]');
  await expect.poll(() => getProgramCharter(workspaceId, programId)?.pausedAt).toBeTruthy();
  await press('Rooms', 'nav a');
  await see('#stock-watch', 'main');
  await expectAccessible(page);
});
