/*
 * Lets an agent import a large CSV and answer from it, then follows the dataset through the
 * owner's choices. The chat is driven through the page, and the rest goes through the router,
 * because it is about which lists a dataset appears in.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeApiKey } from '#main/models/index.ts';
import { appRouter } from '#main/router/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    // Given as a step to run beforehand, so no reload is needed here for the window to learn of
    // the key.
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: models.env,
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const chat = () => app.page.$eval('[role=log]', ({ textContent }) => textContent);

test('an agent imports a CSV of 100,000 rows and answers from it, and the owner keeps or drops the dataset', async () => {
  await app.page.locator('textarea[aria-label="What should get done?"]').fill('dataset');
  await app.page.keyboard.press('Enter');
  // A quarter of the 100,000 rows, at 48.25 on average. Figures this exact need the whole file,
  // not a sample of it.
  await expect.poll(chat).toContain('North: 1,206,250.00 from 25,000 orders');
  expect(await chat()).toContain('West: 1,281,250.00 from 25,000 orders');

  const { datasets } = appRouter.createCaller({});
  const workspace = { workspaceId: DEFAULT_WORKSPACE_ID };
  const [orders] = await datasets.listAll(workspace);
  // At first the dataset belongs to the chat: listAll finds it, while list stays empty until it is
  // promoted.
  expect(orders).toMatchObject({ name: 'Orders', rowCount: 100_000, scopeKind: 'session' });
  expect(await datasets.list(workspace)).toEqual([]);
  await datasets.promote({ datasetId: orders!.id });
  expect(await datasets.list(workspace)).toMatchObject([{ name: 'Orders', status: 'promoted' }]);
  // A promoted dataset can still be dropped. After that its id is unknown, and promoting it is
  // refused.
  expect(await datasets.drop({ datasetId: orders!.id })).toBe(true);
  await expect(datasets.promote({ datasetId: orders!.id })).rejects.toMatchObject({ code: 'NOT_FOUND' });
});
