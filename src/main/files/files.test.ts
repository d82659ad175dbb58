/*
 * Runs imports, extraction, temporary copies and the content migration against a real data folder
 * and database. Each test starts without the folder of stored files, so its full listing can be
 * compared with the stored rows. Source files are written outside that folder, which lets a test
 * tell the owner's file from the stored copy. Both the rows and the files on disk are checked,
 * since an import has to leave the two in agreement.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { artifacts, getDb, getSqlite } from '#main/db/index.ts';
import { eventBus, runBlocknoteContentMigration } from '#main/lib/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { documentToPlainText, parseDocumentJson } from '#shared/documents/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  cleanupOrphanedTempFiles,
  copyFileToStorage,
  copyFileToTempStorage,
  createTextArtifact,
  deleteStoredFile,
  extractText,
  getFilesDir,
  importFileAsArtifact,
  importProvidedSource,
  isBlockNoteArtifact,
  promoteTempFile,
} from './index.ts';
import { MAX_IMPORT_BYTES, MAX_TEXT_LENGTH, NOTE_MAX_CHARS } from './limits.ts';
import { REFUSALS } from './refusals.ts';

useDataFolder();
useTestDatabase();
beforeEach(() => rmSync(getFilesDir(), { recursive: true, force: true }));

/**
 * Writes a file as the owner would have it, beside the app's data and not among the stored files,
 * and returns its path.
 */
function ownersFile(name: string, content: string | Uint8Array = ''): string {
  const path = join(getAppConfig().userDataDir, name);
  writeFileSync(path, content);
  return path;
}

const workspaceId = 'w';
const documents = () => getDb().select().from(artifacts).all();

test('a pasted path of a file imports a copy of that file', async () => {
  const events: unknown[] = [];
  eventBus.on('artifact.created', (event) => void events.push(event));
  const html = '<p>Prices &amp; terms</p>';
  // The blanks around the path are trimmed and the extension is lowercased before it is looked up.
  // Just the last extension leaves the name, so "Our v1.2.HTM" becomes "Our v1.2".
  const id = await importProvidedSource({
    workspaceId,
    text: ` ${ownersFile('Our v1.2.HTM', html)}\n`,
    pastedName: 'x',
  });
  const filePath = join(getFilesDir(), `${id}.html`);
  expect(documents()).toMatchObject([
    {
      id,
      name: 'Our v1.2',
      type: 'html',
      content: 'Prices & terms',
      contentFormat: 'markdown',
      filePath,
      fileSize: 25,
    },
  ]);
  // The stored copy keeps the markup and its escapes, 25 bytes in all; the plain text stands in
  // the row alone.
  expect(readFileSync(filePath, 'utf8')).toBe(html);
  expect(events).toMatchObject([{ artifactId: id, artifactType: 'html' }]);
});

test('anything else that is pasted becomes a text', async () => {
  // Neither file may be opened: .pem is not a supported extension, and two blanks in a row make
  // namesFile treat the text as prose. The path itself is stored, not "secret".
  const paths = [ownersFile('key.pem', 'secret'), ownersFile('two  blanks.md', 'secret')];
  // The slash makes these 504 characters look like an absolute path; namesFile has to answer false
  // for them and not throw.
  const sentence = `/${'long '.repeat(100)}end`;
  // One file begins with a byte order mark, the other is not valid UTF-8; both must come out as
  // clean text.
  const files = [
    ownersFile('Terms.md', '\uFEFF# Net 30'),
    ownersFile('Café.txt', Buffer.from('Café £5', 'latin1')),
  ];
  // Six inputs give five documents, because the blank one returns null and stores nothing.
  for (const text of [...files, ...paths, sentence, ' \n']) {
    await importProvidedSource({ workspaceId, text, pastedName: 'Pasted' });
  }
  expect(
    documents().map(({ name, content }) => [name, documentToPlainText(parseDocumentJson(content))]),
  ).toEqual([
    ['Terms', 'Net 30'],
    ['Café', 'Café £5'],
    ['Pasted', paths[0]],
    ['Pasted', expect.stringContaining('blanks.md')],
    ['Pasted', sentence],
  ]);
  const typeOf = (length: number) =>
    createTextArtifact({ workspaceId, name: 'n', text: 'a'.repeat(length) }).type;
  // The limit itself still counts as a note: 2,000 characters make a note, 2,001 a document.
  expect([typeOf(NOTE_MAX_CHARS), typeOf(NOTE_MAX_CHARS + 1)]).toEqual(['note', 'document']);
});

test('a file that cannot be read is kept, with the reason; one that cannot be stored leaves nothing', async () => {
  const input = { workspaceId, name: 'Scan', fileFormat: 'pdf' } as const;
  const huge = ownersFile('huge.pdf');
  // Stretches the empty file to one byte over the limit without writing 50 MB. The message rounds
  // up, hence 51 MB.
  truncateSync(huge, MAX_IMPORT_BYTES + 1);
  await expect(importFileAsArtifact({ ...input, sourcePath: huge })).rejects.toThrow(
    'This file is 51 MB. Files up to 50 MB can be imported.',
  );
  await expect(importFileAsArtifact({ ...input, sourcePath: getAppConfig().logsDir })).rejects.toThrow(
    'Only regular files can be imported.',
  );
  // This call skips the copy into storage, so it is the worker's own size check that refuses.
  await expect(extractText(huge, 'html')).rejects.toThrow(REFUSALS.too_large);

  const sourcePath = ownersFile('empty.pdf');
  // The copy succeeds and only the reading fails, so the document is stored with empty content and
  // the reason is returned beside it.
  const kept = await importFileAsArtifact({ ...input, sourcePath });
  expect(kept).toMatchObject({ type: 'document', content: '', unreadable: REFUSALS.damaged });

  // SQLite now refuses writes, so the insert fails after the file was copied. insertDocument must
  // then delete that copy, which leaves the PDF from before as the one file in the folder.
  getSqlite().pragma('query_only = ON');
  await expect(importFileAsArtifact({ ...input, sourcePath, fileFormat: 'html' })).rejects.toThrow();
  expect(documents().map(({ id }) => `${id}.pdf`)).toEqual(readdirSync(getFilesDir()));
});

test('a long text is cut, never inside a character, and says so, and an unknown format gives none', async () => {
  // The emoji takes two UTF-16 units, at indexes 999,999 and 1,000,000. The cut keeps the first
  // alone, and toWellFormed turns that half into U+FFFD.
  const start = 'a'.repeat(MAX_TEXT_LENGTH - 1);
  const path = ownersFile('long.html', `${start}😀 more`);
  expect((await extractText(path, 'html')).content.slice(start.length - 1)).toBe(
    'a\uFFFD\n\n(This file is longer: only the first part of its text is kept here.)',
  );
  // The format is turned down before a worker is started, so the file is not opened.
  expect(await extractText(path, 'txt')).toEqual({ content: '' });
  await expect(extractText(`${path}.gone`, 'html')).rejects.toThrow(REFUSALS.missing);
});

test('an upload is promoted or cleaned up, and nothing outside the folder is touched', () => {
  // The folder was removed before the test, so there is nothing to clean up.
  expect(cleanupOrphanedTempFiles()).toBe(0);
  const source = ownersFile('offer.tmp', 'offer');
  const { tempPath } = copyFileToTempStorage(source, 'confirmed', 'docx');
  copyFileToTempStorage(source, 'forgotten', 'docx');
  // A directory with the extension of a temporary copy must neither stop the cleanup nor be
  // counted by it.
  mkdirSync(join(getFilesDir(), 'stubborn.tmp'));
  const stored = promoteTempFile(tempPath, 'id', 'docx');
  // The promoted copy is no longer temporary, so the forgotten one is all that is counted.
  expect(cleanupOrphanedTempFiles()).toBe(1);
  expect(readFileSync(stored, 'utf8')).toBe('offer');

  expect(() => copyFileToStorage(source, '../offer', 'tmp')).toThrow('cannot be the name');
  expect(() => promoteTempFile(source, 'id', 'docx')).toThrow('no temporary copy');
  // The second path climbs out of the folder. Deleting it has to leave the source in place, while
  // the stored file goes.
  for (const path of [stored, `${getFilesDir()}/../offer.tmp`]) deleteStoredFile(path);
  expect([existsSync(stored), existsSync(source)]).toEqual([false, true]);
});

test('the next start agrees about which documents are block documents', () => {
  const files = [[], ['pdf'], ['docx'], ['docx', 'markdown'], ['docx', 'file'], ['docx', 'tiptap']] as const;
  // Four types times six pairs of format and mode give 24 rows, with ids such as "report3" for a
  // report from docx in markdown mode.
  const kinds = (['report', 'email_draft', 'slides', 'html'] as const).flatMap((type) =>
    files.map(([fileFormat, docxMode], i) => ({ id: type + i, type, fileFormat, docxMode })),
  );
  const row = { workspaceId, name: 'n', content: 'Text', createdAt: 't', lastModified: 't' };
  // The rows go in directly, without insertDocument and without a contentFormat, so the migration
  // has to judge them by their other columns.
  getDb()
    .insert(artifacts)
    .values(kinds.map((kind) => ({ ...row, ...kind })))
    .run();
  runBlocknoteContentMigration(getSqlite());
  // The rule in code and the rule in the migration must select the same rows; a difference shows
  // which combination they disagree on.
  expect(documents().filter(isBlockNoteArtifact)).toEqual(
    documents().filter(({ contentFormat }) => contentFormat === 'blocknote'),
  );
});
