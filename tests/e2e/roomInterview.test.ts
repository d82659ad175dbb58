import { afterAll, beforeAll, expect, test } from 'vitest';
import { createFromIntent } from '#main/rooms/setup/index.ts';
import { listProgramRoomRequests } from '#main/rooms/requests/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { readRoomExtras } from '#main/rooms/workspace/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
let models: ModelStandIns;
const gmail = new GmailStandIn();
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  await gmail.start();
  app = await testApp({ signedIn: true, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  // Needs the running app, since the connections are made in its data directory.
  await connectOffline(app.dataDir);
});

afterAll(async () => {
  await app.stop();
  await models.stop();
  gmail.stop();
});

/**
 * Searches within the chat log alone, so equal words elsewhere on the page cannot satisfy a wait.
 */
const see = (text: string) => app.page.locator(`[role=log] ::-p-text(${text})`).wait();
const press = (text: string) => app.page.locator(`[role=log] button:enabled::-p-text(${text})`).click();

test('a room made from a sentence interviews its owner, and works only once its settings are accepted', async () => {
  const { page } = app;
  const made = await createFromIntent({
    workspaceId,
    intent: 'Track sign orders that come by mail',
    ignorePackMatch: true,
  });
  // Narrows the result to the kind that has a programId, and stops with a clear message if the
  // sentence led to something else.
  if (made.kind !== 'created') throw new Error('No room was made');
  const { programId } = made;
  await openScreen(page, `/programs/${programId}`);

  await see('What should I look at first?');
  await press('The largest amounts');
  await see('Begin with the largest amounts.');
  await expectAccessible(page);
  // Both requests so far belong to the setup. The owner's answer has been repeated in the chat,
  // yet the rules are still empty, because nothing is stored before Looks good is pressed.
  expect(listProgramRoomRequests(workspaceId, programId).map(({ kind }) => kind)).toEqual(['setup', 'setup']);
  expect(readRoomExtras(workspaceId, programId).standingRules).toEqual([]);

  await press('Looks good');
  await see('All set.');
  // The room's first record arrives some time after the acceptance, so it is polled. The length is
  // exact: a second record would fail the check too.
  await expect.poll(() => listRoomRecords(workspaceId, programId)).toHaveLength(1);
  expect(readRoomExtras(workspaceId, programId).standingRules[0]?.text).toBe(
    'Begin with the largest amounts.',
  );
});
