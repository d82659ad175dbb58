import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { strToU8, unzipSync, zipSync } from 'fflate';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listConnections, mcpBridge, readConnectionConfig } from '#main/connections/index.ts';
import { artifacts, getDb, projects, workflowRuns } from '#main/db/index.ts';
import { listHooks } from '#main/engine/index.ts';
import { getApiKey } from '#main/models/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { listAgents, listPlaybooks } from '#main/runtime/index.ts';
import { MAX_PLUGIN_BYTES } from '#main/sharing/limits.ts';
import { standIn } from '#tests/support/standIn.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { startFinnhubStandIn } from '../support/standIns/finnhubStandIn.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const TOKEN = 'sk-acme-Zq81xPL0v7';
const FINNHUB_KEY = 'finnhub-key-of-the-owner';
const ANALYST = 'Portfolio Watch Analyst';
const everything = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

let models: ModelStandIns;
let finnhub: Awaited<ReturnType<typeof startFinnhubStandIn>>;
let app: TestApp;
let revealed = '';
const pluginFile = () => join(app.dataDir, 'shared.plugin');

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  finnhub = await startFinnhubStandIn();
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    env: { ...Object.fromEntries(baseUrls), ...finnhub.env },
    desktop: {
      pickSavePath: async () => pluginFile(),
      pickFiles: async () => [pluginFile()],
      pickFolder: async () => app.dataDir,
      showItemInFolder: async (path) => void (revealed = path),
    },
  });
  await app.signIn();
  // The system's own box, which asks before a program is started.
  standIn(ownerQuestions, { confirm: async () => true });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
  finnhub.stop();
});

const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', ({ innerText }) => innerText)).toContain(text);
const control = (name: string, role: string) =>
  app.page.locator(`::-p-aria([name=${JSON.stringify(name)}][role="${role}"])`);
/** By keyboard: toasts lie over some of the buttons, and stay for as long as the pointer is on them. */
async function press(name: string, role = 'button') {
  const enabled = control(name, role).filter((element) => !element.matches(':disabled, [aria-busy]'));
  await (await enabled.waitHandle()).press(role === 'switch' ? 'Space' : 'Enter');
}
const pick = (text: string, within: string) => app.page.locator(`${within} ::-p-text(${text})`).click();
const fill = (name: string, text: string) => control(name, 'textbox').fill(text);
const noDialog = () => app.page.waitForSelector('[role=dialog]', { hidden: true });
async function openSettings(section: string) {
  await press('Settings', 'link');
  await press(section, 'link');
}
async function enterKey(key: string) {
  await app.page.locator('[role=dialog] input[type=password]').fill(key);
  await app.page.keyboard.press('Enter');
}
const runs = () => getDb().select().from(workflowRuns).all();
const statuses = () => runs().map(({ status, error }) => error ?? status);

async function askForTheFirstThing() {
  await see('Add a key for an AI model');
  await expectAccessible(app.page);
  await app.page.locator('main input[type=password]').fill('sk-ant-key-first-1111');
  await press('Save');
  await see('What should Tavrin find for you?');
  await fill('What should get done?', 'What should a sign shop settle on a Monday?');
  await app.page.keyboard.press('Enter');
  await see('this answer was made up on this computer');
}

async function replaceAndRemoveKey() {
  await openSettings('Credentials');
  await press('Manage Anthropic');
  await see('Stored now: sk-…1111');
  await press('Remove key');
  await press('Remove');
  await see('Tavrin needs this key');
  expect(getApiKey('anthropic')).toBeNull();
  for (const key of ['sk-ant-key-second-2222', 'sk-ant-key-third-3333']) {
    await enterKey(key);
    await see(`…${key.slice(-4)}`);
    expect(getApiKey('anthropic')).toBe(key);
  }
  await app.page.keyboard.press('Escape');
  await noDialog();
}

async function addServer() {
  await press('Connections', 'link');
  await press('Add connection');
  await press('Custom server');
  await fill('Name', 'Everything');
  await fill('Command', process.execPath);
  await fill('Arguments', everything);
  await press('Add variable');
  await fill('Variable name', 'ACME_API_KEY');
  await enterKey(TOKEN);
  await see('Everything connected');
  await noDialog();
  await press('More for Everything');
  await press('Edit', 'menuitem');
  await fill('Name', 'Acme');
  await app.page.keyboard.press('Enter');
  await see('Acme reconfigured');
  const { id } = listConnections().find(({ name }) => name === 'Acme')!;
  expect(readConnectionConfig(id)).toMatchObject({ env: { ACME_API_KEY: TOKEN } });

  await press('Tools of Acme', 'link');
  await press('echo', 'switch');
  await press('Save');
  await see('Tool settings saved');
  await expect(mcpBridge.callTool(id, 'echo', { message: 'hello' })).rejects.toThrow('switched');
}

async function setUpStockPack() {
  await pick('New room', 'nav');
  await pick('Stock Watch', 'main button');
  await control('Add Stock Watch', 'button').wait();
  await expectAccessible(app.page);
  await press('Add Stock Watch');
  await see('It still needs a key');
  await press('Open workflow', 'link');
  await app.page.locator('main form input').fill('$aapl, voo');
  await press('Save tickers');
  await see('Saved your tickers');
  await openSettings('Credentials');
  await app.page.locator('button[aria-label*="Finnhub"]').click();
  await enterKey(FINNHUB_KEY);
  await control('Remove', 'button').wait();
  await app.page.keyboard.press('Escape');
  await noDialog();

  await pick('Agents', 'nav');
  await pick(ANALYST, 'main');
  await press('Settings', 'tab');
  await press('Plan approval', 'combobox');
  await press('Ask me first', 'option');
  await press('Save agent');
  await see('Agent saved');
}

async function runAndSchedule() {
  await pick('Workflows', 'nav');
  await press('Run Morning Stock Brief');
  await press('Run');
  await see('May I go ahead with the brief?');
  await pick('Jobs', 'nav');
  await see('Needs you');
  await app.page.reload();
  await pick('Morning Stock Brief', 'main');
  await see('May I go ahead with the brief?');
  await pick('Approve', 'main');
  await see('Run completed');
  expect(statuses()).toEqual(['completed']);
  expect(JSON.stringify(getDb().select().from(artifacts).all())).toMatch(
    /Apple Inc reports its quarter.*VOO/,
  );

  await pick('Workflows', 'nav');
  await press('Daily Morning Brief', 'link');
  await press('Schedule', 'tab');
  await press('Turn on');
  await see('Schedule saved');
  expect(listHooks('default')).toMatchObject([{ active: true, config: { cron: '0 7 * * 1-5' } }]);
}

async function readCostAndLog() {
  await openSettings('Cost & Usage');
  const row = await app.page.locator('::-p-xpath(//tr[td[.="Morning Stock Brief"]])').waitHandle();
  expect(await row.evaluate(({ children }) => children[2]?.textContent)).toMatch(/[1-9]/);

  await press('Activity Log', 'link');
  await press('Export');
  await see('Integrity verified.');
  const log = readdirSync(revealed)
    .map((name) => readFileSync(join(revealed, name), 'utf8'))
    .join();
  expect(log).toContain(runs()[0]!.id);
  for (const secret of [TOKEN, FINNHUB_KEY, 'sk-ant-key']) expect(log).not.toContain(secret);
}

async function carryToAnotherWorkspace() {
  await pick('Workflows', 'nav');
  await press('Actions for Daily Morning Brief');
  await press('Share', 'menuitem');
  await see(ANALYST);
  await press('Save plugin file');
  await see('Plugin saved');
  await noDialog();
  await press('Default Project');
  await press('New workspace', 'menuitem');
  await fill('Name', 'Trade fair');
  await press('Create workspace');
  await control('Trade fair', 'button').wait();
  const { id } = getDb()
    .select()
    .from(projects)
    .all()
    .find(({ name }) => name === 'Trade fair')!;
  await openSettings('Plugins');

  const plugin = readFileSync(pluginFile());
  const agentWithKey = JSON.stringify({ slug: 'x', name: 'X', role: `sk-ant-api03-${'Zx9'.repeat(10)}` });
  for (const [path, content, refusal] of [
    ['agents/x.json', strToU8(agentWithKey), 'This plugin holds a secret'],
    ['knowledge/zeros.md', new Uint8Array(MAX_PLUGIN_BYTES + 1), 'holds more than Tavrin unpacks'],
    ['../../.bashrc', strToU8('x'), 'points at files outside itself'],
  ] as const) {
    writeFileSync(pluginFile(), zipSync({ ...unzipSync(plugin), [path]: content }, { level: 1 }));
    await press('Choose a file');
    await see(refusal);
  }
  expect(listPlaybooks(id)).toEqual([]);

  writeFileSync(pluginFile(), plugin);
  await press('Choose a file');
  await see('May use every connection');
  await press('Install plugin');
  await see('A source needs its key');
  const analyst = listAgents(id).find(({ name }) => name === ANALYST);
  expect(analyst).toMatchObject({ planApproval: 'require_approval' });
  expect(listPlaybooks(id)).toMatchObject([{ defaultAgentId: analyst?.id, trigger: { enabled: false } }]);

  await press('Credentials', 'link');
  await app.page.locator('button[aria-label*="Finnhub"]').wait();
}

test("an owner's first day, from an empty folder to a plugin in a second workspace", async () => {
  await askForTheFirstThing();
  await replaceAndRemoveKey();
  await addServer();
  await setUpStockPack();
  await runAndSchedule();
  await readCostAndLog();
  await carryToAnotherWorkspace();
}, 420_000);
