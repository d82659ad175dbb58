/*
 * Works through the settings as an owner would, and after most changes reads the result back from
 * the main process. One long test shares a single page: the key comes first, then the budget, the
 * other sections and a memory. `press` finds controls by accessible name and role, so renaming a
 * control breaks the step that uses it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getSqlite, timestamp } from '#main/db/index.ts';
import { createMemory, listMemoryItems } from '#main/knowledge/index.ts';
import { getApiKey, monthlyBudget } from '#main/models/index.ts';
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
  // Only the base URLs are handed over, so the app starts without a key and the screen has to ask
  // for one.
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({ signedIn: true, env: Object.fromEntries(baseUrls) });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);

test('the owner enters, replaces and removes a key, sets a budget and corrects a memory', async () => {
  const { page } = app;
  await openScreen(page, '/?view=chat');
  await press('Open Settings');
  await see('Required to run anything');
  await expectAccessible(page);
  await press('Add key Anthropic');
  // The first round enters a key, the second replaces it. Waiting for the masked form, such as
  // `sta…1111`, makes sure the save is done before the store is read.
  for (const key of ['stand-in-key-first-1111', 'stand-in-key-second-2222']) {
    await page.locator('input[type=password]').fill(key);
    await page.keyboard.press('Enter');
    await see(`Stored now: sta…${key.slice(-4)}`);
    expect(getApiKey('anthropic')).toBe(key);
  }
  await press('Remove key');
  await press('Remove');
  await see('Tavrin needs this key');
  expect(getApiKey('anthropic')).toBeNull();

  // Something to draw in the chart.
  const spend = getSqlite().prepare(
    `INSERT INTO llm_usage (id, workspace_id, model, input_tokens, output_tokens, cost, created_at, usage_type)
     VALUES (?, ?, 'model', 481230, 3910, ?, ?, 'run_agent')`,
  );
  // The index serves as the age in days: 1.2 is spent today, 0.4 yesterday, 2 the day before and
  // 0.9 three days ago.
  for (const [daysAgo, cost] of [1.2, 0.4, 2, 0.9].entries()) {
    spend.run(`usage-${daysAgo}`, workspaceId, cost, timestamp(Date.now() - daysAgo * 86_400_000));
  }
  await openScreen(page, '/settings');
  await page.locator('input[type=search]').fill('spending limit');
  await page.locator('::-p-text(Monthly budget)').click();
  // Choosing the search result must also move the focus to the setting itself.
  await page.waitForSelector('[data-setting=budget]:focus');
  await page.locator('#budget').fill('400');
  await page.keyboard.press('Enter');
  await see('of 400 credits used');
  // The field counts in credits, and the stored budget is a tenth of that: 400 becomes 40.
  expect(monthlyBudget(workspaceId)).toBe(40);
  await page.waitForSelector('.recharts-area');
  // The chart is drawn before the window shrinks, so the accessibility check covers both it and
  // the smaller layout.
  await page.setViewport({ width: 900, height: 600 });
  await expectAccessible(page);

  for (const [section, text] of [
    ['General', 'New inbox'],
    ['Privacy', 'Usage analytics'],
    ['Account', 'About and updates'],
  ] as const) {
    await press(section, 'link');
    await see(text);
    await expectAccessible(page);
  }

  // Created before the Memory section is opened, so the list holds it when first shown.
  createMemory({ workspaceId, type: 'preference', content: 'Invoices are due in 30 days', source: 'manual' });
  await press('Memory', 'link');
  await page.locator('::-p-text(due in 30 days)').click();
  await page.locator('textarea').fill('Invoices are due in 14 days');
  // Leaving the field is what saves the text; no button is pressed. The store is polled because
  // the save ends some time after the key press.
  await page.keyboard.press('Tab');
  await expect.poll(() => listMemoryItems(workspaceId)[0]?.content).toContain('14 days');
  await expectAccessible(page);
  await press('Delete');
  await page.locator('[role=alertdialog] button').click();
  await see('Memory deleted');
  expect(listMemoryItems(workspaceId)).toEqual([]);
});
