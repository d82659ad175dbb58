/*
 * Checks the other views of knowledge in a real page: the graph with its wiki pages and claims,
 * the company facts, and the skill catalog. Entities are captured directly in the store and then
 * handled through the page, so no model is needed. The results are read back from the lists and
 * from the block of facts that agents are given. The tests share one workspace, so what an earlier
 * one captured is still there in the next.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb, knowledgeEdges, timestamp } from '#main/db/index.ts';
import { captureStateEntity, renderOrganizationFactsBlock, listCompanyFacts } from '#main/knowledge/index.ts';
import { listSkills } from '#main/runtime/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;

beforeAll(async () => {
  app = await testApp({ signedIn: true });
});
afterAll(() => app.stop());

const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
const fill = (name: string, text: string) => named(name, 'textbox').fill(text);
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
/**
 * The ending matches dialog and alertdialog alike. It is also met when none is open, so it belongs
 * after the press that closes one.
 */
const closed = () => app.page.waitForSelector('[role$=dialog]', { hidden: true });
const open = (path: string) => openScreen(app.page, path);
const row = (text: string) => app.page.locator(`::-p-xpath(//main//li//button[contains(., "${text}")])`);

type Captured = Parameters<typeof captureStateEntity>[0];
/**
 * An observed entity is captured as a candidate, and one that the user confirmed is not.
 */
const capture = (type: Captured['type'], name: string, authority: Captured['authority'] = 'user_confirmed') =>
  captureStateEntity({ workspaceId, type, name, authority, asCandidate: authority === 'observed' }).entityId;

test('from an empty graph to a node, its wiki page and its claims', async () => {
  await open('/knowledge?view=graph');
  // Must come before anything is captured: the button is pressed on an empty graph, with no model
  // set up, and the page has to say what is missing.
  await press('Build Knowledge Graph');
  await see('configure an AI model under Settings');

  const dental = capture('organization', 'Brackenmoor Dental');
  const dana = capture('person', 'Dana Whitlock');
  // The edge is written straight into the table, since no build has made one. Its relation run_by
  // is shown on the page as "run by".
  const relation = { fromEntityId: dental, toEntityId: dana, relation: 'run_by' };
  getDb()
    .insert(knowledgeEdges)
    .values({ id: 'e', workspaceId, ...relation, createdAt: timestamp() })
    .run();
  // The locator waits until the node has come to rest.
  await app.page.locator('[aria-label="Brackenmoor Dental"] circle').click();
  await see('run by');
  await expectAccessible(app.page);

  await press('Open wiki page', 'link');
  await press('List the known facts');
  await press('Dana Whitlock');
  await named('Dana Whitlock', 'heading').wait();
  await expectAccessible(app.page);

  await open('/knowledge?view=claims');
  await row('Dana Whitlock').wait();
  await expectAccessible(app.page);
});

test('facts are added, confirmed, reworded and retired, and agents are told', async () => {
  // One product is confirmed from the start and the other only observed, so that the second has
  // something to confirm below.
  capture('product', 'Lit fascia sign');
  capture('product', 'Door vinyl', 'observed');
  await open('/knowledge');
  await press('Facts', 'link');
  await press('Add a fact');
  // Typed with spaces around it, while the button to edit it is then looked up without them.
  await fill('What it is', ' Payment terms ');
  await fill('Value', 'Net 30');
  await app.page.keyboard.press('Enter');
  await closed();
  await press('Edit Payment terms');
  await fill('What it is', 'Terms');
  await press('Save');
  await named('Edit Terms', 'button').wait();
  // Keeps only the lines that start with a dash. The products are not among them, and the renamed
  // fact appears once, under its new name.
  expect(renderOrganizationFactsBlock(workspaceId)?.match(/^- .*/gm)).toEqual(['- Terms: Net 30']);
  await expectAccessible(app.page);

  await press('Confirm Door vinyl');
  await press('Edit Door vinyl');
  // Differs from the existing product only in its capital letter, and still counts as the same
  // fact. The dialog stays open, so the name can be corrected in place.
  await fill('Name', 'lit fascia sign');
  await press('Save');
  await see('“Lit fascia sign” is already a fact.');
  await fill('Name', 'Window vinyl');
  await press('Save');
  await closed();
  // The entity was renamed after it was confirmed, and must have kept its confirmation.
  expect(listCompanyFacts(workspaceId).entities).toContainEqual(
    expect.objectContaining({ name: 'Window vinyl', isConfirmed: true }),
  );

  await press('Retire Terms');
  await press('Retire fact');
  await closed();
  // The only fact in the block is retired, so the whole block goes and no empty heading is left
  // for agents.
  expect(renderOrganizationFactsBlock(workspaceId)).toBeNull();
});

test('a skill is installed from the catalog, and removed only after a yes', async () => {
  // Counted first, so the test holds however many skills the workspace already has.
  const before = listSkills(workspaceId).length;
  await open('/knowledge?view=skills');
  await row('Slide Decks').click();
  await press('Install skill');
  await see('Skill installed');
  await expectAccessible(app.page);
  await press('Open skill');
  await app.page.waitForSelector('.bn-editor');

  // The installed skill is recognised by its sourceSkillId, and its name is read from the store to
  // find the right button.
  const remove = `Remove ${listSkills(workspaceId).find((skill) => skill.sourceSkillId)?.name}`;
  await press(remove);
  await press('Cancel');
  await closed();
  // Cancel must leave the skill in place, so the count is still one higher. Only the second round,
  // with Remove, brings it back down.
  expect(listSkills(workspaceId)).toHaveLength(before + 1);
  await press(remove);
  await press('Remove');
  await closed();
  expect(listSkills(workspaceId)).toHaveLength(before);
});
