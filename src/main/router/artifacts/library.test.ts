/*
 * Tests how documents enter, change and leave the library, against a test database and a data
 * folder. A file is laid on a pretended desk, brought in through the artifacts router and then
 * followed in the records and on disk. A Word file takes two steps: the upload gives a staged
 * path, which is then confirmed in a chosen mode or cancelled. The folder of stored files is
 * emptied before each test, so tests can compare its whole listing.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import * as word from 'docx';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { type Desktop, desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { artifactAttachments, auditTrail, getDb, getSqlite } from '#main/db/index.ts';
import { getAttachment, parseAttachmentUrl } from '#main/documents/index.ts';
import { getFilesDir } from '#main/files/index.ts';
import { WIDE_PNG } from '#main/files/office/office.fixture.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { documentToAddressableOutline, parseDocumentJson } from '#shared/documents/index.ts';
import { HIDDEN_ROW, parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { parseSheets } from '#shared/spreadsheets/workbookText.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { artifactsRouter } from './index.ts';

useDataFolder();
useTestDatabase();
beforeEach(() => rmSync(getFilesDir(), { recursive: true, force: true }));

const api = artifactsRouter.createCaller({});
const w = { workspaceId: 'w' };
const read = async (id: string) => (await api.getById({ id }))!;
/**
 * A missing folder and an empty one read the same, as in :root. Sorting makes the comparison
 * independent of the list's order.
 */
const paths = async (workspace = w) =>
  (await api.list(workspace)).map(({ folder, name }) => `${folder ?? ''}:${name}`).toSorted();
/**
 * Stands in for the desktop until the test ends, with nothing but the methods that are passed.
 */
const useDesktop = (stand: Partial<Desktop>) => onTestFinished(provide(desktop, stand as Desktop));

/**
 * The desk lies outside the folder of stored files, as an owner's own files do.
 */
function ownersFile(name: string, bytes: string | Buffer): string {
  const folder = join(getAppConfig().userDataDir, 'desk');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

const drop = (name: string, bytes: string | Buffer) =>
  api.uploadFile({ ...w, name: 'Offer', sourcePath: ownersFile(name, bytes) });
/**
 * The upper-case extension must be recognised too. The path returned here is what confirming or
 * cancelling needs.
 */
const stage = async (bytes: string | Buffer) => (await drop('Offer.DOCX', bytes)).pendingDocx[0]!.tempPath;

/**
 * Builds a Word file that mixes what an import can keep, such as bold text and nested bullets,
 * with what it has to change: a merged cell, a footnote and a link to a javascript address.
 */
function offer(): Promise<Buffer> {
  const { Paragraph, TextRun, TableCell, TableRow, ExternalHyperlink } = word;
  const picture = () =>
    new word.ImageRun({
      type: 'png',
      data: Buffer.from(WIDE_PNG, 'base64'),
      transformation: { width: 8, height: 2 },
    });
  const cell = (text: string, span = {}) => new TableCell({ children: [new Paragraph(text)], ...span });
  const link = (text: string, address: string) =>
    new ExternalHyperlink({ link: address, children: [new TextRun(text)] });
  const children = [
    new Paragraph({ text: 'Offer', heading: 'Heading2', alignment: 'center' }),
    new Paragraph({
      children: [
        new TextRun({ text: 'Bold ', bold: true }),
        link('site', 'https://example.com/'),
        link(' trap', 'javascript:alert(1)'),
        new word.FootnoteReferenceRun(1),
      ],
    }),
    new Paragraph({ text: 'Signs', bullet: { level: 0 } }),
    new Paragraph({ text: 'Lit', bullet: { level: 1 } }),
    new Paragraph({ children: [picture(), picture()] }),
    new word.Table({
      rows: [
        new TableRow({ children: [cell('A', { rowSpan: 2 }), cell('B')] }),
        new TableRow({ children: [cell('C')] }),
      ],
    }),
  ];
  // The key 1 belongs to the reference with the same number in the second paragraph.
  const footnotes = { 1: { children: [new Paragraph('Without tax')] } };
  return word.Packer.toBuffer(new word.Document({ footnotes, sections: [{ children }] }));
}

test('a dropped Word file becomes one editable document, whose copy outlives it with its pictures', async () => {
  const tempPath = await stage(await offer());
  const confirm = () => api.confirmDocxUpload({ tempPath, mode: 'tiptap' });
  // Both calls start at once on the same staged file. The first takes it and the second finds
  // nothing, so a double click cannot make two documents.
  const [first, second] = await Promise.allSettled([confirm(), confirm()]);
  expect([first, second]).toMatchObject([{ value: { mode: 'tiptap' } }, { reason: { code: 'NOT_FOUND' } }]);

  const { id, content, warnings, filePath } = await read((await api.list(w))[0]!.id);
  const document = parseDocumentJson(content);
  // Block ids are stripped before comparing. The refused link keeps its word, the merged cell
  // leaves an empty one below it, and the footnote moves behind a divider at the end.
  expect(
    documentToAddressableOutline(document)
      .replaceAll(/\[[\w-]{36}\] /g, '')
      .split('\n'),
  ).toEqual([
    'heading level=2: Offer',
    'paragraph: Bold site trap[1]',
    'bulletListItem: Signs',
    '  bulletListItem: Lit',
    'image: ',
    'image: ',
    'table: | A | B | ⏎ | --- | --- | ⏎ |  | C |',
    'divider: ',
    'paragraph: [1] Without tax',
  ]);
  expect(document.blocks.slice(0, 2)).toMatchObject([
    { props: { textAlignment: 'center' } },
    { content: [{ styles: { bold: true } }, { href: 'https://example.com/' }, { type: 'text' }] },
  ]);
  expect(JSON.stringify(warnings)).toMatch(/docx_import.*Merged.*Footnotes/);

  // With a draft the document has two texts, and the picture addresses in both must lead to the
  // copy's own attachments.
  await api.saveDraft({ id, draftContent: content });
  const copy = await read((await api.duplicate({ id })).id);
  await api.delete({ id });
  expect([copy.name, copy.filePath, existsSync(filePath!)]).toEqual(['Offer (Copy)', null, false]);
  // The list must match in length, so one attachment is left: the original's are gone, and the two
  // equal pictures share one.
  expect(getDb().select().from(artifactAttachments).all()).toMatchObject([{ artifactId: copy.id }]);
  for (const text of [copy.content, copy.draftContent!]) {
    // Index 3 is the first picture, since Lit is nested in Signs and does not count as a block of
    // its own.
    const { artifactId, key } = parseAttachmentUrl(String(parseDocumentJson(text).blocks[3]?.props.url))!;
    expect(getAttachment(getDb(), artifactId, key)?.bytes.toString('base64')).toBe(WIDE_PNG);
  }
});

test("an agent's changes to a Word file can be taken back, also while it makes another", async () => {
  const { id } = await api.confirmDocxUpload({ tempPath: await stage(await offer()), mode: 'file' });
  const filePath = (await read(id)).filePath!;
  const patchDocument = builtInTools({}).find(({ name }) => name === 'patch_document')!;
  const patch = (find: string, replacement: string) =>
    patchDocument.execute(
      { artifactId: id, ops: [{ op: 'replace_text', find, replacement }] },
      { ...toolContext(), ...w },
    );
  const asSent = readFileSync(filePath);
  expect(await patch('Signs', 'Banners')).toMatchObject({ replacements: [1] });

  const [version] = await api.listVersions({ id });
  // Not awaited, so this edit overlaps the restore. It has to land on the restored text: Signs is
  // back in the end and Lit has become Dark, with neither change lost.
  const patching = patch('Lit', 'Dark');
  await api.restoreVersion({ artifactId: id, versionId: version!.id });
  expect(readFileSync(filePath).equals(asSent)).toBe(true);
  expect(await read(id)).toMatchObject({
    fileSize: asSent.length,
    content: expect.stringContaining('Signs'),
  });
  expect(await patching).toMatchObject({ replacements: [1] });
  expect((await read(id)).content).toMatch(/Signs[^]*Dark/);

  // Each change first keeps the state before it, the restore included, so a restore can be taken
  // back as well.
  expect((await api.listVersions({ id })).map(({ changeSummary }) => changeSummary)).toEqual([
    "Before an agent's edit",
    'Before restore',
    "Before an agent's edit",
  ]);
  await api.delete({ id });
  // The files kept for the versions must go along with the document's own.
  expect(readdirSync(getFilesDir())).toEqual([]);
});

test('a Word file that cannot be read is still kept as a file, and a skipped one leaves nothing', async () => {
  // A docx file is a zip archive, so this text cannot be opened as one.
  const tempPath = await stage('no zip');
  await expect(api.confirmDocxUpload({ tempPath, mode: 'markdown' })).rejects.toMatchObject({
    code: 'UNPROCESSABLE_CONTENT',
  });
  // The failed attempt above must leave the staged file in place, as the same path is used again.
  // In this mode an unreadable file falls back to being kept as it is, with a warning.
  const { id, mode } = await api.confirmDocxUpload({ tempPath, mode: 'tiptap' });
  expect([mode, await read(id)]).toMatchObject(['file', { warnings: [{ kind: 'docx_import_failed' }] }]);
  await expect(api.convertToTiptap({ artifactId: id })).rejects.toMatchObject({
    code: 'UNPROCESSABLE_CONTENT',
  });

  await api.cancelDocxUpload({ tempPath: await stage('no zip') });
  // This path belongs to a stored document and not to a staged upload, so cancelling must leave
  // the file where it is.
  await api.cancelDocxUpload({ tempPath: (await read(id)).filePath! });
  expect(readdirSync(getFilesDir())).toEqual([`${id}.docx`]);
});

test.each([
  ['IBAN SE45 5000', [{ message: expect.stringContaining('Headers and footers') }]],
  ['', null],
])('a footer that reads "%s" is not left out in silence', async (footer, warnings) => {
  // A footer with text calls for a warning, while an empty one loses nothing and gives null.
  const footers = { default: new word.Footer({ children: [new word.Paragraph(footer)] }) };
  const file = new word.Document({ sections: [{ footers, children: [new word.Paragraph('Offer')] }] });
  const tempPath = await stage(await word.Packer.toBuffer(file));
  const { id } = await api.confirmDocxUpload({ tempPath, mode: 'tiptap' });
  expect(await read(id)).toMatchObject({ warnings });
});

test('a document kept as a Word file gets an editable one beside it', async () => {
  const { id } = await api.confirmDocxUpload({ tempPath: await stage(await offer()), mode: 'file' });
  const source = await read(id);
  const made = await read((await api.convertToTiptap({ artifactId: id })).id);
  expect(made).toMatchObject({ docxMode: 'tiptap', contentFormat: 'blocknote', convertedFromArtifactId: id });
  // Converting must not touch the source, so its record reads the same before and after.
  expect([await read(id), source.contentFormat]).toEqual([source, 'markdown']);
  // The new document is editable already and cannot be converted again.
  await expect(api.convertToTiptap({ artifactId: made.id })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  await api.delete({ id });
  // It has a file of its own, which outlives the source.
  expect(existsSync(made.filePath!)).toBe(true);
});

test('picked files arrive although others fail; a workbook is kept as text and copied as a spreadsheet', async () => {
  const rows = [
    ['Item', 'Price'],
    ['## Sign, "lit"', 12],
  ];
  const sheet = utils.aoa_to_sheet(rows);
  // The merged range lies below the data, and the second entry of the rows hides the row with the
  // sign.
  sheet['!merges'] = [utils.decode_range('A5:B5')];
  sheet['!rows'] = [{}, { hidden: true }];
  const workbook = write(utils.book_new(sheet, 'Costs'), { type: 'buffer' }) as Buffer;
  const picked = [ownersFile('id_rsa', 'secret'), '/nowhere/gone.pdf', ownersFile('Q1.final.xlsx', workbook)];
  // The splice empties the list, so the first call picks three files and the second none, which
  // counts as cancelled.
  useDesktop({ pickFiles: () => Promise.resolve(picked.splice(0)) });
  const { files, failures } = await api.pickAndUpload(w);
  // Names lose just their last extension: Q1.final.xlsx becomes Q1.final.
  expect([files, failures]).toMatchObject([[{ name: 'Q1.final' }], [{ name: 'id_rsa' }, { name: 'gone' }]]);
  expect(await api.pickAndUpload(w)).toMatchObject({ canceled: true });

  const { id, content } = await read(files[0]!.id);
  const texts = rows.map((row) => row.map(String));
  // Stored text has no hidden rows, so an added column marks them with yes.
  const marked = texts.map((row, at) => [...row, at === 0 ? 'Hidden row' : 'yes']);
  expect(parseSheets(content)).toEqual([{ name: 'Costs', rows: marked }]);
  expect(await api.preview({ id })).toEqual({
    kind: 'sheet',
    columns: marked[0],
    rows: [marked[1]],
    sheets: ['Costs'],
  });
  const made = await api.duplicate({ id });
  expect(made.leftOut).toEqual(['merged cells']);
  const copy = await read(made.id);
  // In the copy the price is a number again, the mark has become a property of the row, and the
  // header is no longer among the rows.
  expect(parseSpreadsheetContent(copy.content).sheets[0]?.rows).toEqual([
    { A: rows[1]?.[0], B: 12, [HIDDEN_ROW]: true },
  ]);
});

test('only stored files and exports are shown in the file manager', async () => {
  const shown = vi.fn(() => Promise.resolve());
  useDesktop({ showItemInFolder: shown });
  const { filePath } = await read((await drop('page.html', '<p>Hi')).files[0]!.id);
  // The link lies inside the stored files but points out of them, and the second path climbs out
  // by its dots. Comparing the start of the path as text would let both through.
  const link = join(getFilesDir(), 'link.html');
  symlinkSync(ownersFile('private.html', ''), link);
  for (const path of [link, join(getFilesDir(), '../desk/private.html')]) {
    await expect(api.revealInFinder({ filePath: path })).rejects.toMatchObject({ code: 'NOT_FOUND' });
  }
  await api.revealInFinder({ filePath: filePath! });
  expect(shown).toHaveBeenCalledOnce();
});

test('a folder is renamed and deleted with what it holds, and its neighbours are left alone', async () => {
  const add = (type: 'folder' | 'html', folder: string | null, name: string, workspace = w) =>
    api.create({ ...workspace, type, folder, name });
  // The underscore is a wildcard in SQL's LIKE, and the emoji is two units long in JavaScript but
  // one character in SQLite. Loose matching, or cutting a path by the wrong length, would hit the
  // wrong folders.
  await add('folder', 'A', '😀_');
  await add('folder', 'A/😀_', 'D');
  await add('html', 'A/😀_/D', 'deep');
  await add('html', 'A/😀_X', 'longer');
  await add('html', 'a/😀_', 'lower');
  await add('html', '', 'root');
  await add('html', 'A/😀_', 'theirs', { workspaceId: 'other' });
  // One neighbour shares the beginning of the folder's path, one differs just in case, and one has
  // no folder at all.
  const neighbours = [':root', 'A/😀_X:longer', 'a/😀_:lower'];

  // A blank name leaves nothing to show, and a slash would make a path of two folders.
  for (const newName of [' ', 'x/y']) {
    await expect(api.renameFolder({ ...w, oldPath: 'A/😀_', newName })).rejects.toMatchObject({
      code: 'BAD_REQUEST',
    });
  }
  await expect(api.deleteFolder({ ...w, folderPath: '' })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  expect(await api.renameFolder({ ...w, oldPath: 'A/😀_', newName: 'C' })).toMatchObject({ newPath: 'A/C' });
  expect(await paths()).toEqual([...neighbours, 'A:C', 'A/C:D', 'A/C/D:deep'].toSorted());
  // The three are the folder C, the folder D in it and the page deep.
  expect(await api.deleteFolder({ ...w, folderPath: 'A/C' })).toMatchObject({ deletedCount: 3 });
  expect([await paths(), await paths({ workspaceId: 'other' })]).toEqual([neighbours, ['A/😀_:theirs']]);
});

test('a folder whose deletion fails keeps its documents and their files', async () => {
  await api.create({ ...w, type: 'folder', name: 'A' });
  const { id, filePath } = await read((await drop('page.html', '<p>Hi')).files[0]!.id);
  await api.update({ id, folder: 'A' });
  // The trigger aborts the deletion at the folder's own row. The document inside must then still
  // be listed, and its file must not have been removed ahead of the failure.
  getSqlite().exec(
    "CREATE TRIGGER fails BEFORE DELETE ON artifacts WHEN old.type = 'folder' BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  await expect(api.deleteFolder({ ...w, folderPath: 'A' })).rejects.toThrow('full');
  expect([await paths(), existsSync(filePath!)]).toEqual([[':A', 'A:Offer'], true]);
  getSqlite().exec('DROP TRIGGER fails');
  const audited = vi.spyOn(auditTrail, 'auditStrict');
  await api.deleteFolder({ ...w, folderPath: 'A' });
  expect([await paths(), existsSync(filePath!)]).toEqual([[], false]);
  // The document is recorded before the folder, whose count of children leaves out the folder
  // itself.
  expect(audited.mock.calls.map(([, event]) => event)).toMatchObject([
    { objectType: 'artifact', objectId: id },
    { objectType: 'folder', details: { folderPath: 'A', childCount: 1 } },
  ]);
});
