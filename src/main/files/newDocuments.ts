/** The three ways in which outside input becomes a document: a file, a text, and what may be either. */
import { readFileSync, statSync } from 'node:fs';
import { isAbsolute, parse } from 'node:path';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { eventBus, markOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { generateId } from '#shared/ids.ts';
import { prepareArtifactContent } from './artifactContent.ts';
import { extractText, extractWorkbookText } from './extractText.ts';
import { BINARY_FORMATS, type FileFormat, TEXT_EXTENSIONS } from './formats.ts';
import { NOTE_MAX_CHARS } from './limits.ts';
import { REFUSALS } from './refusals.ts';
import { UnreadableFileError } from './runFileJob.ts';
import { assertImportableFile, copyFileToStorage, deleteStoredFile } from './storage.ts';

const log = createLogger('files');

type DocumentRow = typeof artifacts.$inferSelect;

const NO_TEXT = 'It has none that can be read: it may be scanned.';

const TYPE_OF_FORMAT: Partial<Record<FileFormat, DocumentRow['type']>> = {
  xlsx: 'spreadsheet',
  pptx: 'slides',
  html: 'html',
};

interface NewDocument {
  workspaceId: string;
  name: string;
  folder?: string | null | undefined;
}

interface FileImport extends NewDocument {
  sourcePath: string;
  fileFormat: FileFormat;
  type?: DocumentRow['type'] | undefined;
  tags?: string[] | undefined;
}

/** A file whose text cannot be read is kept all the same; `unreadable` then tells the owner why it is empty. */
export async function importFileAsArtifact(
  input: FileImport,
): Promise<DocumentRow & { unreadable?: string }> {
  const { workspaceId, name, fileFormat, folder } = input;
  const id = generateId();
  const now = timestamp();
  const { destPath, fileSize } = copyFileToStorage(input.sourcePath, id, fileFormat);

  let content = '';
  let unreadable: string | undefined;
  try {
    content =
      fileFormat === 'xlsx'
        ? await extractWorkbookText(destPath)
        : (await extractText(destPath, fileFormat)).content;
    if (fileFormat === 'pdf' && !content.trim()) unreadable = NO_TEXT;
  } catch (err) {
    log.warn({ err, format: fileFormat }, 'Text extraction failed — storing with empty content');
    unreadable = err instanceof UnreadableFileError ? err.message : REFUSALS.damaged;
  }

  const type = TYPE_OF_FORMAT[fileFormat] ?? input.type ?? 'document';
  const row = insertDocument({
    isImported: true,
    ...prepareArtifactContent({ type, fileFormat, content }),
    id,
    workspaceId,
    name,
    type,
    tags: input.tags ?? [],
    folder,
    fileFormat,
    filePath: destPath,
    fileSize,
    originalName: name,
    createdAt: now,
    lastModified: now,
  });
  return { ...row, ...(unreadable && { unreadable }) };
}

export function createTextArtifact({
  workspaceId,
  name,
  text,
  folder,
}: NewDocument & { text: string }): DocumentRow {
  const type = text.length > NOTE_MAX_CHARS ? 'document' : 'note';
  const now = timestamp();
  return insertDocument({
    isImported: true,
    ...prepareArtifactContent({ type, content: text }),
    id: generateId(),
    workspaceId,
    name,
    type,
    folder,
    createdAt: now,
    lastModified: now,
  });
}

/**
 * The id of the document made from what the owner pasted, a text or the path of a file; null for a blank text.
 * Never pass a model's text: any file of the owner could be named.
 */
export async function importProvidedSource(input: {
  workspaceId: string;
  text: string;
  pastedName: string;
}): Promise<string | null> {
  const { workspaceId } = input;
  const text = input.text.trim();
  if (!text) return null;

  if (namesFile(text)) {
    const { name, ext } = parse(text);
    const extension = ext.toLowerCase();
    const fileFormat = BINARY_FORMATS[extension];
    if (fileFormat)
      return (await importFileAsArtifact({ workspaceId, name, sourcePath: text, fileFormat })).id;
    if (TEXT_EXTENSIONS.has(extension)) {
      assertImportableFile(text);
      return createTextArtifact({ workspaceId, name, text: decodeText(readFileSync(text)) }).id;
    }
    log.warn({ extension }, 'provided source path has an unsupported extension — kept as pasted text');
  }
  return createTextArtifact({ workspaceId, name: input.pastedName, text }).id;
}

function namesFile(text: string): boolean {
  if (!isAbsolute(text) || /\n|\s{2}/.test(text)) return false;
  try {
    return statSync(text).isFile();
  } catch {
    // Also a sentence that begins with a slash and is too long for a path.
    return false;
  }
}

/** Stores and announces a new document. Who has written an imported one is not known. When that fails, its stored file goes too. */
export function insertDocument({
  isImported,
  ...values
}: typeof artifacts.$inferInsert & { isImported?: true }): DocumentRow {
  let row: DocumentRow;
  try {
    row = getDb().transaction((tx) => {
      if (isImported) markOutsideText(values.workspaceId, { type: 'artifact', id: values.id });
      return tx.insert(artifacts).values(values).returning().get();
    });
  } catch (error) {
    if (values.filePath) deleteStoredFile(values.filePath);
    throw error;
  }
  eventBus.emit({ type: 'artifact.created', artifactId: row.id, artifactType: row.type });
  return row;
}
