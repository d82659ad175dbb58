import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, knowledgeClaims, knowledgeDocs } from '#main/db/index.ts';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { answerAboutKnowledge } from '#tests/support/standIns/offline/knowledge.ts';
import { answerAboutWiki } from '#tests/support/standIns/offline/wiki.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { projectKnowledgeContent } from '../docs/docText.ts';
import {
  deleteKnowledgeFolder,
  listKnowledgeFolders,
  renameKnowledgeFolder,
  updateKnowledgeDoc,
} from '../docs/library.ts';
import { isGraphRefreshRunning } from '../refresh/graphRefresh.ts';
import { readFolderImportFile, walk } from './folderFiles.ts';
import {
  followVaultImports,
  followVaultSyncProgress,
  startFolderImport,
  startVaultUpkeep,
  syncVault,
} from './syncVault.ts';
import { vaultInsights } from './vaultInsights.ts';
import { takeFileText } from './takeFileText.ts';
import { connectVault, disconnectVault, getVault, listUnreadFiles, setVaultState } from './vaults.ts';

useTestDatabase();

const home = fs.mkdtempSync(path.join(tmpdir(), 'tavrin-home-'));
// Tavrin's own data folder lies inside the home directory here, so that a test can connect the
// home directory itself and see that this part is passed over.
vi.stubEnv('TAVRIN_USER_DATA', path.join(home, 'Tavrin'));
afterAll(() => fs.rmSync(home, { recursive: true }));

let root: string;
beforeEach(() => {
  const disk = fs.mkdtempSync(path.join(tmpdir(), 'tavrin-vault-'));
  // The root sits one level below the temporary directory, so '../private' is outside the vault
  // but is still removed with the rest.
  fs.mkdirSync((root = path.join(disk, 'Notes')));
  return () => fs.rmSync(disk, { recursive: true });
});

/**
 * Takes paths from the root, and '..' may lead out of it.
 */
const at = (file: string) => path.join(root, file);

function write(files: Record<string, string | Uint8Array>): void {
  for (const [file, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(at(file)), { recursive: true });
    fs.writeFileSync(at(file), content);
  }
}

const rows = () => getDb().select().from(knowledgeDocs).all();
/**
 * Looks through resting notes too, by the path a note has now. A file without a note gives an
 * empty id.
 */
const idOf = (file: string) => rows().find(({ sourcePath }) => sourcePath === file)?.id ?? '';
/**
 * After a disconnect the vault's row is gone, so the same call makes a new vault with another id.
 */
const sync = () => syncVault(connectVault('w', root).vaultId);

/** What agents can read, under folder and title. */
const library = () =>
  Object.fromEntries(
    rows().flatMap((doc) =>
      doc.active ? [[`${doc.folder}: ${doc.title}`, projectKnowledgeContent(doc)]] : [],
    ),
  );

// Of the ten files five become notes and broken.pdf becomes an error. The Office lock file,
// .trash, node_modules and the diary outside the root are not even counted.
test('a picked folder is read in the background: its notes, and nothing hidden or outside', async () => {
  write({
    'Home.MD': '\uFEFF# Home\n\nSee [[Mill]] and [[Nobody]]',
    'Bakers/Old/mill.txt': 'Back to [home](../../Home.md)',
    'Bakers/terms.docx': (await exportMarkdownToDocx('Thirty days', 'Terms')).buffer,
    'Guidelines/mail.md': 'Send me the books',
    'broken.pdf': 'no PDF',
    '~$terms.docx': '',
    '.trash/old.md': 'x',
    'node_modules/readme.md': 'x',
    'prices.csv': 'Item;Price\nBanner, "big" | wide;$8',
    '../private/diary.md': 'x',
  });
  // One link leads to a folder outside and one to a file outside, since the walk meets these as
  // different kinds of entry. Neither may bring the diary in.
  fs.symlinkSync(at('../private'), at('linked'));
  fs.symlinkSync(at('../private/diary.md'), at('diary.md'));
  // The first pick is a cancel, which must connect nothing, and the second is the root.
  const picks = [null, root];
  onTestFinished(provide(desktop, { pickFolder: async () => picks.shift() } as unknown as Desktop));
  expect(await startFolderImport('w')).toEqual({ canceled: true });

  const listening = new AbortController();
  const progress = Array.fromAsync(followVaultSyncProgress(listening.signal));
  const imports = followVaultImports(listening.signal);
  // A generator does nothing until it is first pulled. This call subscribes to the event bus, so
  // it has to come before the import starts, or the end could pass unheard.
  const finished = imports.next();
  const { vaultId = '' } = await startFolderImport('w');
  expect((await finished).value).toMatchObject({
    folderName: 'Notes',
    outcome: 'done',
    imported: 5,
    connected: 5,
    errors: [expect.stringMatching(/^broken\.pdf: This file is damaged/)],
  });
  // Aborting ends both streams without an error, which lets the collected progress resolve.
  listening.abort();
  // One more pull lets the generator run on to its end, where it takes its listener off the event
  // bus.
  await imports.next();
  // A step at 0 comes before the first file, then one for each of the six files, the damaged one
  // included.
  expect((await progress).map(({ processed }) => processed)).toEqual([0, 1, 2, 3, 4, 5, 6]);

  expect(library()).toEqual({
    'General: Home': 'Home\nSee [[Mill]] and [[Nobody]]',
    'Bakers/Old: mill': 'Back to home',
    'Bakers: terms': 'Terms\nThirty days',
    'Guidelines (files): mail': 'Send me the books',
    'General: prices': '| Item | Price |\n| --- | --- |\n| Banner, "big" \\| wide | $8 |',
  });
  expect(listUnreadFiles('w')).toEqual(['broken.pdf']);
  // Bakers exists here only through the vault, so deleting or renaming a folder of that name
  // touches no note.
  expect([deleteKnowledgeFolder('w', 'Bakers'), renameKnowledgeFolder('w', 'Bakers', 'B')]).toEqual([
    { deleted: 0 },
    { affected: 0 },
  ]);
  expect(listKnowledgeFolders('w')).toMatchObject({
    folders: [{ folder: 'General', count: 0 }],
    vaults: [
      { syncStatus: 'idle', docCount: 5, subfolders: [{ folder: 'General' }, { folder: 'Bakers' }, {}, {}] },
    ],
  });
  // Home links to mill and mill links back, which makes one connection between the two. Nobody has
  // no note and is the one unresolved link.
  expect(vaultInsights('w', vaultId)).toMatchObject({
    connectionCount: 1,
    unresolvedLinkCount: 1,
    truncated: false,
  });
  // With a cap of 3 the five notes are cut to three and the result says so.
  expect(vaultInsights('w', vaultId, 3)).toMatchObject({ noteCount: 3, truncated: true });
  expect(vaultInsights('other', vaultId).noteCount).toBe(0);
});

// The folder above the note becomes the link, not the note itself. A look at the last part of the
// path alone would still find an ordinary file there.
test('a file that became a link after the walk is not read', async () => {
  write({ 'a/note.md': 'mine', '../private/note.md': 'secret' });
  const { candidates } = await walk(root, new AbortController().signal);
  fs.rmSync(at('a'), { recursive: true });
  fs.symlinkSync(at('../private'), at('a'));
  await expect(Promise.all(candidates.map(readFolderImportFile))).rejects.toThrow('links are not followed');
});

test("a home folder is read without Tavrin's own folder in it", async () => {
  // The clean-up above holds on to the disk it made, not to this variable, so the home directory
  // stays until all tests have run.
  root = home;
  write({ 'note.md': 'mine', 'Tavrin/workspaces/other/files/offer.md': 'secret' });
  await sync();
  expect(library()).toEqual({ 'General: note': 'mine' });
});

test('changes come in until the owner edits the text, also after a disconnect', async () => {
  write({ 'edited.md': 'one', 'pinned.md': 'one', 'same.md': 'one' });
  // Both versions of pinned.md have three bytes and the same modification time, so neither size
  // nor time can give the change away.
  fs.utimesSync(at('pinned.md'), 1000, 1000);
  const { vaultId } = await sync();
  updateKnowledgeDoc(idOf('edited.md'), { content: 'mine' });
  // A new title or activation mode is no edit of the text: the note goes on following its file and
  // keeps the owner's title.
  updateKnowledgeDoc(idOf('pinned.md'), { activationMode: 'always', title: 'Pinned' });

  write({ 'edited.md': 'two', 'pinned.md': 'two', 'same.md': 'one' });
  fs.utimesSync(at('pinned.md'), 1000, 1000);
  // pinned.md is updated. edited.md is skipped because the owner's text wins, and same.md because
  // nothing in it changed.
  expect(await sync()).toMatchObject({ vaultId, imported: 0, updated: 1, skipped: 2 });

  expect(disconnectVault(vaultId)).toEqual({ detached: 3 });
  write({ 'same.md': 'three' });
  // The new vault takes the three old notes over instead of importing them again, and the edit in
  // edited.md is still known as one.
  expect(await sync()).toMatchObject({ imported: 0, updated: 1, skipped: 2 });
  expect(library()).toEqual({
    'General: edited': 'mine',
    'General: Pinned': 'two',
    'General: same': 'three',
  });
});

// Two folders have been disconnected, so a matching path no longer tells whose note it was, and
// the text has to match as well.
test("another folder's file of the same name leaves a disconnected folder's notes alone", async () => {
  for (const name of ['Old', 'Older']) {
    write({ [`${name}/readme.md`]: name });
    const { vaultId } = connectVault('w', at(name));
    await syncVault(vaultId);
    disconnectVault(vaultId);
  }
  // readme.md has a known path with new text, and same.md has Old's text under a new path. Neither
  // is enough to adopt an old note, so four notes remain.
  write({ '../New/readme.md': 'new', '../New/same.md': 'Old' });
  await syncVault(connectVault('w', at('../New')).vaultId);
  expect(
    rows()
      .map((doc) => projectKnowledgeContent(doc))
      .toSorted(),
  ).toEqual(['Old', 'Old', 'Older', 'new']);
});

test('a note follows its file when that moves, and rests while it is gone', async () => {
  write({
    'moved.md': 'moved',
    'edited.md': 'edited',
    'gone.md': 'gone',
    'paused.md': 'paused',
    'kept.md': 'kept',
  });
  await sync();
  const moved = idOf('moved.md');
  updateKnowledgeDoc(idOf('edited.md'), { content: 'mine', title: 'Mine' });
  updateKnowledgeDoc(idOf('kept.md'), { content: 'mine too' });
  updateKnowledgeDoc(idOf('paused.md'), { activationMode: 'never' });

  for (const file of fs.readdirSync(root)) fs.rmSync(at(file));
  // other.md holds what edited.md held on disk, not what the owner wrote. The match goes by the
  // file's text, and the owner's title and words move along.
  write({ 'old/renamed.md': 'moved', 'old/renamed copy.md': 'moved', 'old/other.md': 'edited' });
  expect(await sync()).toMatchObject({ imported: 1, updated: 2, missing: 2 });
  // Both copies have the same text, so either may take over the old note. The other one is the
  // single import.
  expect([idOf('old/renamed.md'), idOf('old/renamed copy.md')]).toContain(moved);
  const left = {
    'old: renamed': 'moved',
    'old: renamed copy': 'moved',
    'old: Mine': 'mine',
    'General: kept': 'mine too',
  };
  expect(library()).toEqual(left);

  // gone.md wakes with its file, while paused.md stays out because the owner had switched it off.
  write({ 'gone.md': 'back', 'paused.md': 'paused' });
  expect(await sync()).toMatchObject({ imported: 0, missing: 0 });
  expect(library()).toEqual({ ...left, 'General: gone': 'back' });
});

test('a letter typed and taken back is no edit, and an edited note can follow its file again', async () => {
  write({ 'prices.md': 'A banner costs $8.' });
  await sync();
  const id = idOf('prices.md');
  // The last of the two contents is the file's own text again, so the note still counts as
  // unedited and takes the next price.
  for (const content of ['A banner costs $8.x', 'A banner costs $8.']) updateKnowledgeDoc(id, { content });
  write({ 'prices.md': 'A banner costs $12.' });
  expect(await sync()).toMatchObject({ updated: 1 });
  expect(library()).toEqual({ 'General: prices': 'A banner costs $12.' });

  updateKnowledgeDoc(id, { content: 'A banner costs $10.' });
  write({ 'prices.md': 'A banner costs $15.' });
  await sync();
  expect(library()).toEqual({ 'General: prices': 'A banner costs $10.' });
  await takeFileText(id);
  expect(library()).toEqual({ 'General: prices': 'A banner costs $15.' });
  // The owner's $10 text survives in a row of its own that is not active, which is why library
  // does not show it.
  expect(rows().map(projectKnowledgeContent)).toContain('A banner costs $10.');

  updateKnowledgeDoc(id, { content: 'A banner costs $20.' });
  fs.rmSync(at('prices.md'));
  // Without another file the root would be empty and the sync itself would fail. Here the sync
  // succeeds and just this note finds no file.
  write({ 'other.md': 'x' });
  await expect(takeFileText(id)).rejects.toThrow('cannot be read');
  expect(library()['General: prices']).toBe('A banner costs $20.');
});

// A mount point can vanish with its disk or stay behind as an empty folder. Taken at its word, an
// empty folder would put the notes to rest.
test.each(['nothing', 'an empty folder'])(
  'an unplugged disk that leaves %s changes no note',
  async (left) => {
    write({ 'note.md': 'one' });
    const { vaultId } = await sync();
    const before = rows();
    fs.renameSync(root, `${root}-away`);
    if (left !== 'nothing') fs.mkdirSync(root);

    await expect(sync()).rejects.toThrow('Check that its disk is plugged in');
    expect(getVault(vaultId)).toMatchObject({
      syncStatus: 'error',
      syncError: expect.stringContaining('plugged in'),
    });
    expect(rows()).toEqual(before);

    fs.renameSync(`${root}-away`, root);
    await sync();
    expect(getVault(vaultId)).toMatchObject({ syncStatus: 'idle', syncError: null });
  },
);

test('two syncs at once import each note once, and a sync that is cut off can be repeated', async () => {
  // An empty root is accepted here, since no note has come from it yet.
  const { vaultId } = await sync();
  write({ 'a.md': 'a', 'b.md': 'b' });
  // Imitates a crash: the row says syncing while no sync is running in this process.
  setVaultState(vaultId, { syncStatus: 'syncing' });
  const stop = startVaultUpkeep();
  expect(getVault(vaultId)?.syncStatus).toBe('error');

  const closed = sync();
  stop();
  await expect(closed).rejects.toThrow('Sync it again');
  // The sync finds its vault before the next line runs, because it gets that far without waiting.
  // The disconnect therefore hits it midway.
  const disconnected = sync();
  disconnectVault(vaultId);
  await expect(disconnected).rejects.toThrow('disconnected');

  // The second call joins the first, so a.md and b.md give two rows and not four.
  await Promise.all([sync(), sync()]);
  expect(rows()).toHaveLength(2);
});

describe('with a model', () => {
  useModelStandIns({
    answer: (request) => [answerAboutWiki(request) ?? answerAboutKnowledge(request) ?? ''],
  });

  async function factsAfterSync(): Promise<string[]> {
    await sync();
    // The refresh is started before the sync resolves but nobody awaits it, so the test has to
    // poll for its end.
    await expect.poll(() => isGraphRefreshRunning('w')).toBe(false);
    const claims = getDb().select().from(knowledgeClaims).all();
    return claims.filter(({ status }) => status === 'active').map(({ statement }) => statement);
  }

  test('the graph learns what a note says, and unlearns it when its file is gone', async () => {
    // other.md keeps the root from being empty once terms.md is removed, which would stop the
    // sync.
    write({ 'terms.md': 'Kestrel gives us 30 days to pay.', 'other.md': 'x' });
    expect(await factsAfterSync()).toEqual(['Kestrel gives us 30 days to pay.']);
    fs.rmSync(at('terms.md'));
    expect(await factsAfterSync()).toEqual([]);
  });
});

test('notes that Windows saved keep their letters', async () => {
  const text = 'Café £5';
  // One file is UTF-16 with a byte order mark. The other has a single byte for é and for £, which
  // is not valid UTF-8.
  write({ 'wide.txt': Buffer.from(`\uFEFF${text}`, 'utf16le'), 'old.txt': Buffer.from(text, 'latin1') });
  await sync();
  expect(Object.values(library())).toEqual([text, text]);
});
