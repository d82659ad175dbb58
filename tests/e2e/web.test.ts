import { afterAll, beforeAll, expect, test } from 'vitest';
import { callFromPage } from '../support/callFromPage.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { PAGES } from '../support/standIns/web/site.ts';
import { startWebStandIn, type WebStandIn } from '../support/standIns/web/webStandIn.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let web: WebStandIn;
let app: TestApp;

beforeAll(async () => {
  [models, web] = await Promise.all([startModelStandIns({ answer: answerFriendly }), startWebStandIn()]);
  app = await testApp({ signedIn: true, env: { ...models.env, ...web.env } });
});

afterAll(async () => {
  await app.stop();
  await Promise.all([models.stop(), web.stop()]);
});

const chat = () => app.page.$eval('[role=log]', ({ textContent }) => textContent);
const see = (text: string) => expect.poll(chat).toContain(text);

test('an agent searches, reads three pages, and may link to what it has read', async () => {
  await app.page.locator('textarea[aria-label="What should get done?"]').fill('web search');
  await app.page.keyboard.press('Enter');
  await see(PAGES[2]!.title);
  for (const { url } of PAGES) await app.page.locator(`[role=log] a[href="${url}"]`).wait();
  // Counts the visits since beforeAll, so a test placed ahead of this one that reads pages would
  // break the number.
  expect(web.visits).toHaveLength(3);
  await expectAccessible(app.page);
});

test('pages that mean harm are refused in plain words', async () => {
  // In a chat that has read nothing yet, the agent opens addresses of its own without a question.
  await openScreen(app.page, '/');
  await app.page.locator('textarea[aria-label="What should get done?"]').fill('hostile pages');
  await app.page.keyboard.press('Enter');
  await see('The address leads to a private or local network');
  await see('endless: The page is larger than 8 MB');
  await see('bomb: The page is larger than 8 MB');
});

test('programs that mean harm are stopped, while the window is served', async () => {
  // Waits for a text field that takes input, as the answer of the test before may still hold it.
  await app.page.locator('textarea:enabled').fill('hostile programs');
  await app.page.keyboard.press('Enter');
  // Before the first request, at(-1) gives undefined; the check then fails and is polled again.
  await expect.poll(() => models.requests.at(-1)?.prompt).toContain('hostile programs');
  // The window gets an answer before the model hears how they ended.
  await callFromPage(app.page, 'query', 'playbooks.list', { workspaceId: 'default' });
  expect(JSON.stringify(models.requests)).not.toContain('Execution timed out');
  await expect.poll(chat).toMatch(/hostile programs.*(Run|Running) code/);
  await see('endless: Execution timed out');
  // A busy machine may not get that far in time.
  await expect.poll(chat).toMatch(/greedy: (?:The code needs more than 128 MB|Execution timed out)/);
  await see("prying: ReferenceError: 'process' is not defined");
});
