/*
 * Takes one custom server through the settings screens as the owner would: added with a wrong
 * command, corrected, edited, limited to some of its tools, and copied as a config. Each step
 * builds on the state left by the one before, so their order matters. Results are checked on the
 * page, and also in this process through the connections module, which shows whether a form's
 * message matches what was stored and what the tools really do.
 */
import { createRequire } from 'node:module';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listConnections, mcpBridge, readConnectionConfig } from '#main/connections/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const TOKEN = 'sk-acme-Zq81xPL0v7';
/**
 * Resolved to the path of the script, so that it can be passed to Node as an argument and needs no
 * download.
 */
const everything = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

let app: TestApp;
beforeAll(async () => {
  app = await testApp({ signedIn: true });
  // Nobody is there to answer a confirmation, so each one gets a yes.
  standIn(ownerQuestions, { confirm: async () => true });
});
afterAll(() => app.stop());

const find = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
/** By keyboard: toasts lie over some of the buttons, and stay for as long as the pointer is on them. */
async function press(name: string, role = 'button') {
  const control = await find(name, role).waitHandle();
  // Space toggles a switch or a checkbox, while buttons, links and menu items are worked with
  // Enter.
  await control.press(['switch', 'checkbox'].includes(role) ? 'Space' : 'Enter');
}
const fill = (name: string, text: string) => find(name, 'textbox').fill(text);
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * Other types are left out, so the counts below speak only of the server that this test adds.
 */
const added = () => listConnections().filter(({ type }) => type === 'Custom');

test('the owner adds a server, edits it without losing its token and switches one tool off', async () => {
  const { page } = app;
  await openScreen(page, '/settings?section=connections');
  await see('Google Workspace');
  await press('Add connection');
  await press('Custom server');
  await fill('Name', 'Everything');
  // The first attempt is meant to fail. The form has to keep its other entries, since only the
  // command is filled in again afterwards.
  await fill('Command', 'no-such-program');
  await fill('Arguments', everything);
  await press('Add variable');
  await fill('Variable name', 'ACME_API_KEY');
  await page.locator('input[type=password]').fill(TOKEN);
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  await see('is not installed');
  // The button is marked busy while an attempt runs, and a second Enter has to wait for its end.
  await page.waitForSelector('form [type=submit]:not([aria-busy])');
  await fill('Command', process.execPath);
  await page.keyboard.press('Enter');
  await see('Everything connected');
  // Exactly one: the failed attempt must not have left a connection of its own.
  expect(added()).toHaveLength(1);
  const id = added()[0]!.id;

  await page.waitForSelector('[role=dialog]', { hidden: true });
  await press('More for Everything');
  await press('Edit', 'menuitem');
  await fill('Name', 'Acme');
  await fill('Arguments', `${everything} stdio`);
  await page.keyboard.press('Enter');
  await see('Acme reconfigured');
  // The token was not typed again during the edit, yet it is still there. The arguments typed as
  // one line are stored as two entries.
  expect(readConnectionConfig(id)).toMatchObject({
    args: [everything, 'stdio'],
    env: { ACME_API_KEY: TOKEN },
  });
  expect(await mcpBridge.callTool(id, 'echo', { message: 'hello' })).toMatchObject([{ text: 'Echo: hello' }]);

  await press('Tools of Acme', 'link');
  await press('echo', 'switch');
  await press('Custom');
  await press('Auto-approve get-sum', 'checkbox');
  await expectAccessible(page);
  await press('Save');
  await see('Tool settings saved');
  expect(added()).toMatchObject([{ disabledTools: ['echo'], autoApprovalTools: ['get-sum'] }]);
  // Tools are offered as mcp_, the id of the connection, and the tool's name. The one switched off
  // has to be missing here, not just marked in the settings.
  const offered = mcpBridge.getCachedTools().map(({ name }) => name);
  expect(offered).toContain(`mcp_${id}_get-sum`);
  expect(offered).not.toContain(`mcp_${id}_echo`);

  await page.evaluate(() => {
    // The copied text goes to the session storage instead, where the test can read it back.
    navigator.clipboard.writeText = async (text) => sessionStorage.setItem('copied', text);
  });
  await press('Copy config');
  await see('Config copied to clipboard');
  const copied = await page.evaluate(() => sessionStorage.getItem('copied'));
  // The name of the variable stays, so that the reader of the config knows what to fill in, and
  // its value is empty.
  expect(copied).toContain('"ACME_API_KEY": ""');
  expect(copied).not.toContain(TOKEN);

  await page.reload();
  // Read after the reload, so the position of the switch comes from what was saved.
  expect(
    await find('echo', 'switch')
      .map((box) => (box as HTMLInputElement).checked)
      .wait(),
  ).toBe(false);
  await openScreen(page, '/marketplace');
  await see('1 switched off');
  await expectAccessible(page);
});
