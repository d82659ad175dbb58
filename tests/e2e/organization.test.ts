import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeTokens } from '#main/connections/account/session.ts';
import { acceptTerms, CURRENT_TERMS_VERSION } from '#main/connections/account/terms.ts';
import { markAllPageToursSeen } from '#main/db/index.ts';
import { listArtifacts } from '#main/documents/index.ts';
import { addAgent, addPlaybook } from '#main/engine/preparation/preparation.fixture.ts';
import { createTextArtifact } from '#main/files/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { listPlaybooks } from '#main/runtime/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { MEMBERS, type OrganizationStandIn, startOrganization } from '../support/standIns/organization.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;
let service: OrganizationStandIn;

beforeAll(async () => {
  service = await startOrganization();
  app = await testApp({ env: { TAVRIN_AUTH_URL: service.url } });
  const { accessToken, refreshToken } = service.tokensOf('ada');
  storeTokens(accessToken, refreshToken, MEMBERS.ada);
  acceptTerms(CURRENT_TERMS_VERSION);
  markAllPageToursSeen();
  await preloadMarkdownConversion();
});

afterAll(async () => {
  await app.stop();
  service.stop();
});

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (address: string) => app.page.goto(new URL(address, app.page.url()).href);

test('a workflow is shared, added in the version that was shown, and taken back', async () => {
  addAgent('odile', { workspaceId, name: 'Odile' });
  addPlaybook({ workspaceId, defaultAgentId: 'odile' });
  await open('/playbooks');
  await see('From your organization');
  await press('Actions for Weekly report');
  await press('Share', 'menuitem');
  await see('Everyone in Signworks');
  await expectAccessible(app.page);
  await press('Share with organization');
  await see('Shared “Weekly report”');

  await press('From your organization');
  await press('Add Weekly report');
  await see('May use every tool');
  await expectAccessible(app.page);
  for (const item of service.items.values()) service.put('ada', item, item.content, item.id);
  await press('Add to this project');
  await see('Shared again since you looked');
  expect(listPlaybooks(workspaceId)).toHaveLength(1);
  await press('Add to this project');
  await see('Weekly report (2)');

  await press('From your organization');
  await press('Remove Weekly report');
  await press('Remove');
  await see('No shared workflows yet');
});

test("a document is shared and added, and a colleague's knowledge opens as the owner's own", async () => {
  createTextArtifact({ workspaceId, name: 'Quote', text: 'Two signs. [Costs](file:///costs.xlsx)' });
  await open('/artifacts');
  await press('More actions for Quote');
  await press('Share with organization…', 'menuitem');
  await see('Note · ');
  await press('Share with organization');
  await see('Shared “Quote”');
  await press('New');
  await press('From your organization…', 'menuitem');
  await press('Add Quote');
  await press('Add to this project');
  await see('Quote (2)');
  expect(await listArtifacts(workspaceId)).toHaveLength(2);

  const details = { kind: 'doc', title: 'Payment terms', folder: 'General', contentFormat: 'markdown' };
  service.put('ben', details, Buffer.from('Net 30 for regulars.'));
  await open('/knowledge');
  await press('Add knowledge');
  await press('Organization', 'tab');
  await see('Shared by Ben');
  await expectAccessible(app.page);
  await press('Add Payment terms');
  await see('Net 30 for regulars.');
  await press('Share with organization');
  await see('its title, folder and text');

  service.enabled = false;
  await open('/playbooks');
  await press('Actions for Weekly report');
  await press('Share', 'menuitem');
  await see('Saves it as a plugin file');
  expect(await app.page.$('::-p-text(our organization)')).toBeNull();
});
