/*
 * Works through the knowledge library in a real page: writing docs, adding files, connecting a
 * folder, drafting a skill, and editing beside an agent. The helpers find controls by accessible
 * name and role, while listed and storedText read the store, so a test can tell what is shown from
 * what is saved. Saving happens while one types, which is why stored text is polled. The tests
 * share one application and run in order, and some go on from the page that the one before left
 * open.
 */
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  addKnowledgeDoc,
  getKnowledgeDoc,
  listKnowledgeDocs,
  updateKnowledgeDoc,
} from '#main/knowledge/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { listSkills } from '#main/runtime/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const files = mkdtempSync(join(tmpdir(), 'tavrin-notes-'));
const notes = join(files, 'Workshop notes');
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  // The folder exists before the application starts, and its one file, Router.md, is what later
  // appears as the doc Router.
  mkdirSync(join(notes, 'Machines'), { recursive: true });
  writeFileSync(join(notes, 'Machines', 'Router.md'), 'Oil it on Fridays.');
  const skill = { name: 'Quoting', description: 'Prices a sign', instructions: 'Measure first.' };
  models = await startModelStandIns({ repliesForTurns: true, answer: () => [JSON.stringify(skill)] });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  // The folder picker answers with the notes folder at once, so no native dialog opens that the
  // page could not control.
  app = await testApp({
    signedIn: true,
    env: Object.fromEntries(baseUrls),
    desktop: { pickFolder: async () => notes },
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
  rmSync(files, { recursive: true });
});

const named = (name: string, role: string) => app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const press = (name: string, role = 'button') => named(name, role).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (path: string) => openScreen(app.page, path);
/**
 * Matches on all the text inside the button, nested elements included, and only within main, so
 * the same title in the navigation is not taken.
 */
const row = (text: string) => app.page.locator(`::-p-xpath(//main//button[contains(., "${text}")])`);
const listed = (title: string) => listKnowledgeDocs({ workspaceId }).find((doc) => doc.title === title);
/**
 * Reads what was saved, which may lag behind what the editor shows.
 */
const storedText = (title: string) => getKnowledgeDoc(listed(title)?.id ?? '')?.content;

async function type(text: string) {
  await app.page.locator('.bn-editor').click();
  await app.page.keyboard.type(text);
}

test('a doc is written in a new folder, and no key is lost by leaving at once', async () => {
  await open('/knowledge?view=docs');
  await named('Title', 'textbox').wait();
  await press('New folder');
  // The line break acts as Enter. The name is refused although the existing folder is written
  // General, so case does not make a name new.
  await app.page.keyboard.type('general\n');
  await see('already exists');
  await named('Folder name', 'textbox').fill('Customers');
  await app.page.keyboard.press('Enter');

  await named('Title', 'textbox').fill('Brackenmoor Dental');
  await type('Two practices.\n');
  await see('Saved');
  // Typed after the first save was reported, and the doc is left right away, so this sentence is
  // lost unless leaving saves it too.
  await app.page.keyboard.type('Dana pays.');
  await app.page.locator('::-p-text(All documents)').click();
  // Wants each sentence to end or begin at a quotation mark, so the two must be stored as separate
  // pieces of text and not run together.
  await expect.poll(() => storedText('Brackenmoor Dental')).toMatch(/practices\.".*"Dana pays\./);

  await row('Brackenmoor Dental').click();
  await press('Always', 'radio');
  await press('Applies to', 'combobox');
  await press('All rooms', 'option');
  // Choosing all rooms is stored as the scope key '*', next to the mode that the radio button set.
  await expect
    .poll(() => listed('Brackenmoor Dental'))
    .toMatchObject({ activationMode: 'always', applicability: { scopeKey: '*', usage: 'context' } });
  await expectAccessible(app.page);

  await app.page.locator('nav [title="Customers"]').click({ button: 'right' });
  await press('Rename folder', 'menuitem');
  await named('Folder name', 'textbox').fill('Clients');
  await app.page.keyboard.press('Enter');
  await see('Renamed to Clients');
});

test('files are added, and those that cannot be are named', async () => {
  const paths = ['Prices.html', 'Long.html', 'Photo.png', 'Huge.pdf'].map((name) => join(files, name));
  // All four get the same small HTML first. The next two lines then change Long.html and Huge.pdf,
  // and Photo.png stays a picture in name only.
  for (const path of paths) writeFileSync(path, '<p>Acrylic costs 40 a square foot.</p>');
  // Over a million characters, nearly all of them in a comment, so the file is large while its
  // text is one short sentence.
  writeFileSync(join(files, 'Long.html'), `<p>Sent by its path.</p><!--${' '.repeat(1_100_000)}-->`);
  // Stretches the existing file to 53,477,376 bytes without writing them, which is just past the
  // limit of 50 MB.
  truncateSync(join(files, 'Huge.pdf'), 51 * 1024 * 1024);
  await open('/knowledge');
  await press('Add knowledge');
  await see('Choose files');
  await expectAccessible(app.page);
  await (await app.page.$('input[type=file]'))?.uploadFile(...paths);
  // One upload yields all three messages, so the refused files do not keep the others from being
  // filed.
  await Promise.all(['Unsupported file format', 'larger than 50 MB', 'Filed in General.'].map(see));
  await see('Acrylic costs 40');
  await expect.poll(() => storedText('Long')).toContain('Sent by its path.');

  await press('Delete');
  await app.page.locator('[role=alertdialog] button').click();
  await expect.poll(() => listed('Prices')).toBeUndefined();
});

test('a folder is connected, edited, paused and disconnected', async () => {
  await open('/knowledge');
  await press('Add knowledge');
  await press('Folder', 'tab');
  await press('Connect a folder');
  await see('Among them: Router');
  await press('Done');
  await press('Options for Router');
  await press('Pause', 'menuitem');
  await see('Paused');
  await expectAccessible(app.page);

  // Changes the doc in the store and not in the page, while its source file keeps the old text.
  // Opening it must show the new text and say that it was edited.
  updateKnowledgeDoc(listed('Router')?.id ?? '', { content: 'Oil it daily.' });
  await row('Router').click();
  await Promise.all(['Oil it daily.', 'You edited this in Tavrin'].map(see));
  await app.page.locator('[aria-label=Breadcrumb] button').click();

  await app.page.locator('nav [title="Workshop notes"]').click({ button: 'right' });
  await press('Disconnect', 'menuitem');
  // The first press was on the menu item, this one is on the button that confirms it.
  await press('Disconnect');
  await see('Disconnected folder');
  // The address must no longer point into the folder that is gone.
  expect(new URL(app.page.url()).search).toBe('');
});

test('a drafted skill is stored, edited and paused', async () => {
  storeApiKey('anthropic', 'stand-in-key-1111');
  // Nothing is opened first: the test starts on the page where the disconnected folder left it.
  await press('Add knowledge');
  await press('Draft with AI', 'tab');
  await app.page.locator('[role=dialog] label:last-child input[type=radio]').click();
  await named('What should it say?', 'textbox').fill('How to quote a sign');
  await press('Draft it');
  const skill = () => listSkills(workspaceId).find(({ name }) => name === 'Quoting');
  await expect.poll(skill).toBeDefined();

  // The skill opens by its id in the view for docs, and is edited with the same editor.
  await open(`/knowledge?view=docs&doc=${skill()?.id}`);
  await type('Twice.');
  await press('Paused', 'radio');
  await expect
    .poll(skill)
    .toMatchObject({ active: false, instructions: expect.stringContaining('Twice.') as string });
});

test('an agent edits the open doc from the chat beside it, and typing goes on from there', async () => {
  storeApiKey('anthropic', 'stand-in-key-1111');
  const { id } = addKnowledgeDoc({ workspaceId, title: 'Hours', content: 'Open on Monday' });
  const operations = [{ op: 'insert_blocks', blocks: [{ type: 'paragraph', content: 'Closed on Sunday' }] }];
  await open(`/knowledge?doc=${id}`);
  await press('Chat');
  await app.page.locator('aside[aria-label=Chat] textarea').click();
  // Both replies are lined up before the message is typed, as its line break sends it at once. The
  // first calls the tool, the second ends the turn.
  models.reply({ calls: [{ name: 'edit', input: { target: 'context_file', patch: { operations } } }] });
  models.reply('Added.');
  await app.page.keyboard.type('Add our day off\n');
  await app.page.waitForSelector('::-p-text(Accept changes)');
  // A proposed change must not reach the store before it is accepted.
  expect(storedText('Hours')).not.toContain('Sunday');
  await press('Accept changes');
  await app.page.locator('.bn-inline-content::-p-text(Closed on Sunday)').click();
  await app.page.keyboard.press('End');
  await app.page.keyboard.type('s');
  // The "s" typed at the end of the accepted paragraph makes it "Sundays". The order in the
  // pattern also checks that the paragraph was put before the existing one.
  await expect.poll(() => storedText('Hours')).toMatch(/Closed on Sundays.*Open on Monday/);
  await expectAccessible(app.page);
});
