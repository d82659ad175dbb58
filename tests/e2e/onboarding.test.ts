import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agents, getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { getUserProfile } from '#main/knowledge/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startFinnhubStandIn } from '../support/standIns/finnhubStandIn.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const notes = mkdtempSync(join(tmpdir(), 'tavrin-notes-'));
let models: ModelStandIns;
let finnhub: Awaited<ReturnType<typeof startFinnhubStandIn>>;
let app: TestApp;

beforeAll(async () => {
  writeFileSync(join(notes, 'Suppliers.md'), 'We buy our paint from Norrfärg.');
  models = await startModelStandIns({ answer: answerFriendly });
  finnhub = await startFinnhubStandIn();
  app = await testApp({
    withWizard: true,
    env: { ...models.env, ...finnhub.env, TAVRIN_ADVANCED_WIZARD: '1' },
    desktop: { pickFolder: async () => notes },
  });
  await app.signIn();
});
afterAll(async () => {
  await app.stop();
  await models.stop();
  finnhub.stop();
  rmSync(notes, { recursive: true });
});

const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', ({ innerText }) => innerText)).toContain(text);
const control = (role: string, name: string) =>
  app.page.locator(`::-p-aria([name=${JSON.stringify(name)}][role="${role}"])`);
const press = (name: string, role = 'button') => control(role, name).click();
const pick = (text: string) => app.page.locator(`button ::-p-text(${text})`).click();
async function reach(text: string) {
  await see(text);
  await expectAccessible(app.page);
}
async function next(text: string) {
  await press('Continue');
  await reach(text);
}
const runs = () => getDb().select().from(workflowRuns).all();

test('a new owner gets a kit of their own, and sees it run', { timeout: 300_000 }, async () => {
  await press('Business owner');
  await next('What should Tavrin take on?');
  await pick('Prospect research');
  await next('What matters most?');
  await press('Move up: Weekly briefs');
  await next('One last thing before we start');
  await press('Skip for now');
  await control('textbox', 'Tell me about your business').fill('We make shop signs.');
  await next('No AI provider is connected yet');

  // Pasted, but not saved.
  await app.page.locator('input[type=password]').fill('sk-ant-a-key-of-the-owner');
  await next('Show Tavrin where your work is');
  await pick('Notes folder');
  await see('1 note');
  await next('Your notes are now knowledge');
  await next('does this look right?');
  await press('Looks right — save profile');
  await reach('Your starter kit');
  await press('Edit');
  await control('textbox', 'Agent name').fill('Odile');
  await press('Set up my kit');
  await see('Your first run');
  await expect.poll(() => runs().map(({ status }) => status)).toEqual(['completed']);
  await reach('Open the run');

  const { name, defaultAgentId } = getDb()
    .select()
    .from(playbooks)
    .all()
    .find(({ id }) => id === runs()[0]?.playbookId)!;
  expect(name).toBe('Weekly briefs');
  expect(getDb().select().from(agents).all()).toContainEqual(
    expect.objectContaining({ id: defaultAgentId, name: 'Odile' }),
  );
  expect(getUserProfile('default')).toMatchObject({
    role: 'founder',
    profileText: expect.stringContaining('We make shop signs.'),
  });
  await press('Open the workflow');
  await app.page.locator('nav').wait();
});

const openSettings = () => openScreen(app.page, '/settings?section=general');

test('onboarding is run again for a ready-made program, which waits for what it needs', async () => {
  await openSettings();
  await press('Restart getting started');
  await press('Skip — infer my role');
  await pick('Stock briefs');
  for (const text of ['What matters most?', 'One last thing', 'Show Tavrin where', 'does this look right?']) {
    await press('Continue');
    await see(text);
  }
  await press('Looks right — save profile');
  await reach('Finnhub API key');
  await press('Set up my kit');
  await reach('Add key');
  await app.page.locator('main input').fill('aapl msft');
  await press('Save tickers');
  await pick('Add key');
  await app.page.locator('[role=dialog] input').fill('a-finnhub-key');
  expect(runs()).toHaveLength(1);
  await press('Save');
  await reach('Open the run');
  await app.page.locator('::-p-text(Run daily)').click();
  await see('runs on its schedule');
  await see('All is done.');
  await expect.poll(() => runs().map(({ status }) => status)).toEqual(['completed', 'completed']);
});

test("the advanced wizard sets up a role's preset", { timeout: 300_000 }, async () => {
  await openScreen(app.page, '/onboarding/advanced');
  await reach('Your AI-powered operations team');
  await press('See how it works');
  await press("Let's set up your workspace");
  await pick('Sales lead');
  await next('Connect your data sources');
  await next('Your workspace is ready');
  await pick('See your workflows');
  await see('Prospect research');
});
