import { afterAll, beforeAll, expect, test } from 'vitest';
import { getSetting } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: Object.fromEntries(baseUrls),
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

test('a suggestion begins a question, and its turn is pointed to the document that answers it', async () => {
  const { page } = app;
  addKnowledgeDoc({ workspaceId, title: 'Warranty', content: 'Lit signs are covered for 3 years.' });
  await openScreen(page, '/?view=chat');
  await page.locator('::-p-text(Search workspace)').click();
  await expectAccessible(page);
  await expect.poll(() => getSetting(workspaceId, 'suggestion_clicks')).toContain('"search"');

  await page.type('textarea', 'the guarantee');
  await page.keyboard.press('Enter');
  const turn = () =>
    models.requests.find(
      ({ prompt, tools }) => tools.length > 0 && prompt.includes('Search my workspace for the guarantee'),
    );
  await expect.poll(() => JSON.stringify(turn()?.body ?? '')).toContain('covered for 3 years');
});
