import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createConnection } from '#main/connections/index.ts';
import { getAuditRetentionDays } from '#main/db/index.ts';
import { addAgent, addPlaybook } from '#main/engine/preparation/preparation.fixture.ts';
import { listAgents, listPlaybooks, updateAgent } from '#main/runtime/index.ts';
import { createCustomTool } from '#main/tools/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;
let revealed = '';
const pluginFile = () => join(app.dataDir, 'shared.plugin');

beforeAll(async () => {
  app = await testApp({
    signedIn: true,
    desktop: {
      pickSavePath: async () => pluginFile(),
      pickFiles: async () => [pluginFile()],
      pickFolder: async () => app.dataDir,
      showItemInFolder: async (path) => void (revealed = path),
    },
  });
});

afterAll(() => app.stop());

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (address: string) => app.page.goto(new URL(address, app.page.url()).href);

test('a playbook and its agent go to another workspace as a plugin, and the activity log is exported', async () => {
  const { page } = app;
  const config = { transport: 'stdio' as const, command: 'npx', args: ['ledger-server'], env: {} };
  const ledger = createConnection({
    name: 'Ledger',
    type: 'Ledger',
    description: '',
    status: 'disconnected',
    config,
  });
  const tool = createCustomTool(workspaceId, {
    name: 'Add tax',
    description: '',
    inputSchema: {},
    code: 'return args.net * 1.25;',
  });
  const tools = ['web_search', 'search_workspace', `mcp_${ledger.id}_post`, `custom_${tool.id}`];
  addAgent('odile', { workspaceId, name: 'Odile', tools, memory: ['The password is Tulips2024'] });
  addPlaybook({
    workspaceId,
    defaultAgentId: 'odile',
    trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 1' },
  });
  async function share() {
    await press('Actions for Weekly report');
    await press('Share', 'menuitem');
    await see('Uses Ledger');
  }

  await open('/playbooks');
  await share();
  await see('a password was found in Agent “Odile” ▸ Memory');
  await expectAccessible(page);
  await press('Cancel');
  updateAgent({ id: 'odile', memory: [] });
  await share();
  await press('Save plugin file');
  await see('Plugin saved');

  const other = (await callFromPage(page, 'mutation', 'projects.create', { name: 'Trade fair' })) as {
    id: string;
  };
  await callFromPage(page, 'mutation', 'projects.setActive', { id: other.id });
  await open('/settings?section=plugins');
  await press('Choose a file');
  await see('off until you turn it on');
  await expectAccessible(page);
  await press('Install plugin');
  await see('Installed 3 items');
  const odile = listAgents(other.id).find(({ name }) => name === 'Odile');
  expect(listPlaybooks(other.id)).toMatchObject([{ defaultAgentId: odile?.id, trigger: { enabled: false } }]);

  writeFileSync(pluginFile(), 'Dear Ada');
  await press('Choose a file');
  await see('This file is not a Tavrin plugin');
  await expectAccessible(page);
  await press('Export setup');
  await press('Save plugin file');
  await see('Plugin saved');

  await open('/settings?section=activity_log');
  await page.locator('#retention:enabled').click();
  await press('2 years', 'option');
  await expect.poll(() => getAuditRetentionDays(other.id)).toBe(730);
  await press('Export');
  await see('Integrity verified. Revealed in your file manager.');
  expect(existsSync(join(revealed, 'manifest.json'))).toBe(true);
  await expectAccessible(page);
});
