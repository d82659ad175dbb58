import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agents, getDb, upsertSetting } from '#main/db/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { addAgent } from '#main/rooms/definitions/room.fixture.ts';
import {
  disabledBuiltInTools,
  getAgent,
  listAgents,
  setAgentSkills,
  updateAgent,
} from '#main/runtime/index.ts';
import { listCustomTools, toolRegistry } from '#main/tools/index.ts';
import { BUILT_IN_TOOL_CATALOG } from '#shared/builtInToolCatalog.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns();
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: Object.fromEntries(baseUrls),
    desktop: { pickSavePath: async ({ defaultName }) => join(app.dataDir, defaultName) },
  });
  // Spent with the first answer, so that nothing but the screens asks the models.
  upsertSetting(DEFAULT_WORKSPACE_ID, 'monthly_budget_usd', '0.000001');
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

const open = (path: string) => openScreen(app.page, path);
const find = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
/** By keyboard: toasts lie over some of the buttons. */
async function press(name: string, role = 'button') {
  // waitHandle waits until the control is there, and press focuses it before sending the key.
  // Space toggles a switch even if it is a checkbox, which ignores Enter.
  const control = await find(name, role).waitHandle();
  await control.press(role === 'switch' ? 'Space' : 'Enter');
}
const fill = (name: string, text: string) => find(name, 'textbox').fill(text);
/**
 * Both a wait and a check: it fails when the text does not appear in time.
 */
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Gives a list, not the first match, so that a test can also notice a second agent of the same
 * name.
 */
const named = (name: string) => listAgents(DEFAULT_WORKSPACE_ID).filter((agent) => agent.name === name);

test('an agent is designed in a conversation, made once and edited', async () => {
  const { page } = app;
  const payload = { name: 'Odile', role: 'Bookkeeper', restrictions: ['Never promise a discount'] };
  // One turn of three model calls: the draft, the final configuration with the same payload, and
  // the closing sentence.
  models.reply({ calls: [{ name: 'draft_agent_config', input: payload }] });
  models.reply({ calls: [{ name: 'output', input: { kind: 'agent_config', payload } }] });
  models.reply('She is ready.');
  await open('/agents?new=true');
  await fill('What the agent should do', 'A bookkeeper');
  // The button is enabled once the form has taken in the text. An Enter sent earlier could find
  // nothing to submit.
  await page.waitForSelector('button:enabled::-p-text(Start planning)');
  await page.keyboard.press('Enter');
  await see('She is ready.');
  // After the reload the conversation can only come from what was stored, not from the page's
  // memory.
  await page.reload();
  await press('Review agent');
  await see('How it works');
  expect(named('Odile')).toHaveLength(1);
  const { id } = named('Odile')[0]!;

  // These values are set behind the page's back, so it must be reloaded to show them. The update
  // of the linked documents has no condition and touches every agent's row.
  updateAgent({ id, maxCostPerRun: 2 });
  setAgentSkills(id, ['code']);
  getDb()
    .update(agents)
    .set({ linkedKnowledgeDocIds: ['gone'] })
    .run();
  await page.reload();
  // Code is the only group left on, so switching it off is refused and enabledSkills is still
  // ['code'] after saving.
  await press('Code', 'switch');
  await see('Keep at least one skill group on.');
  await press('Unlink Deleted file');
  // Three clicks select the whole value, so that one Backspace empties the field. Saved empty, the
  // limit of 2 becomes null.
  await find('Cost limit of one run', 'textbox').click({ count: 3 });
  await page.keyboard.press('Backspace');
  await expectAccessible(page);
  await press('Save agent');
  await see('Agent saved');
  expect(getAgent(id)).toMatchObject({
    maxCostPerRun: null,
    enabledSkills: ['code'],
    linkedKnowledgeDocIds: [],
  });
});

test('an agent is talked to, reported on, copied and exported', async () => {
  const { page } = app;
  const id = addAgent('olga', { enabledSkills: ['code'] });
  models.reply('Two are overdue.');
  await open(`/agents/${id}`);
  await see('Weekly spend');
  await press('Open on Home');
  await page.locator('textarea').fill('Which invoices are open?');
  await page.keyboard.press('Enter');
  await see('Two are overdue.');

  await open('/settings?section=cost_usage');
  await press('See what each room and agent cost and got done', 'link');
  await find('Olga', 'link').wait();
  await expectAccessible(page);

  await open('/agents');
  await press('Actions for Olga');
  await press('Duplicate', 'menuitem');
  await find('Olga (copy)', 'link').wait();
  // Matching against a list of one also proves that there is exactly one copy, and that it took
  // over the skills.
  expect(named('Olga (copy)')).toMatchObject([{ enabledSkills: ['code'] }]);

  await press('New agent', 'link');
  await press('Fill in the form');
  // The name is still empty, so this attempt only brings up the message. The same button creates
  // the agent once the name is filled in.
  await press('Create agent');
  await see('Agent name is required');
  await fill('Name', 'Sales Scout');
  await press('Create agent');
  await press('Export');
  await see('Agent exported');
  // The proposed file name is made from the agent's name, here Sales Scout to
  // sales-scout-agent.json, and pickSavePath puts it into the data folder without a dialog.
  const exported: unknown = JSON.parse(readFileSync(join(app.dataDir, 'sales-scout-agent.json'), 'utf8'));
  expect(exported).toMatchObject({ name: 'Sales Scout', riskTolerance: 'low' });
  await press('Share');
  await page.waitForSelector('[role=dialog] ::-p-text(Sales Scout)');
});

test('the owner has a tool written, and switches a built-in one off', async () => {
  upsertSetting(DEFAULT_WORKSPACE_ID, 'monthly_budget_usd', '');
  const tool = { name: 'Area', description: 'Of a sign', inputSchema: { type: 'object' }, code: 'return 1' };
  // The model answers with the tool as JSON text. The test then overwrites the name and the schema
  // that came from it.
  models.reply(JSON.stringify(tool));
  await open('/settings?section=tools');
  await press('Search the web', 'switch');
  await press('New tool');
  await fill('What should the tool work out?', 'The area of a sign');
  await press('Write the tool');
  await fill('Name', 'Sign area');
  await fill('Input schema', '{');
  // Leaving the field brings up the complaint about the unfinished JSON.
  await app.page.keyboard.press('Tab');
  await see('Invalid JSON');
  await fill('Input schema', '{"required":[]}');
  await press('Create tool');
  await see('Tool created');
  expect(listCustomTools(DEFAULT_WORKSPACE_ID)).toMatchObject([
    { name: 'Sign area', inputSchema: { required: [] } },
  ]);
  // Equality, not containment: the switch pressed above turned off this tool and no other.
  expect(disabledBuiltInTools()).toEqual(['web_search']);
  // Each catalog entry must have a registered tool whose name equals its id. Those that do not are
  // listed, so a failure shows which they are.
  expect(BUILT_IN_TOOL_CATALOG.filter(({ id }) => toolRegistry.get(id)?.name !== id)).toEqual([]);
});
