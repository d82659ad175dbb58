/** A Word file becomes a document once the owner has said how it is to be kept. Until then it waits as a copy. */
import { statSync } from 'node:fs';
import { getDb, timestamp } from '#main/db/index.ts';
import {
  copyFileToStorage,
  copyFileToTempStorage,
  deleteStoredFile,
  extractText,
  extractWordBlocks,
  insertDocument,
  prepareArtifactContent,
  promoteTempFile,
} from '#main/files/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BlockDocument, DocxMode, StagedWordFile } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import type { DocumentRow } from '../documentRecord.ts';
import { attachmentUrl, deleteAttachmentsForArtifact, putAttachment } from '../record/attachments.ts';
import { requireArtifact } from '../record/readArtifacts.ts';

const log = createLogger('documents');

/** By the path of the waiting copy. What is left at the end is removed at the next start. */
const pendingUploads = new Map<string, { workspaceId: string; name: string; extractedContent: string }>();

export async function stageDocxUpload(
  workspaceId: string,
  name: string,
  sourcePath: string,
): Promise<StagedWordFile> {
  const { tempPath } = copyFileToTempStorage(sourcePath, generateId(), 'docx');
  const { content } = await extractText(tempPath, 'docx').catch((err: unknown) => {
    // It can still be kept as a file.
    log.warn({ err }, 'The text of an uploaded Word file could not be read');
    return { content: '' };
  });
  pendingUploads.set(tempPath, { workspaceId, name, extractedContent: content });
  return { tempPath, name };
}

export function cancelDocxUpload(tempPath: string): void {
  if (pendingUploads.delete(tempPath)) deleteStoredFile(tempPath);
}

/** Answers the mode that was used: a file that cannot be made editable is kept as a file. */
export async function confirmDocxUpload(
  tempPath: string,
  askedMode: DocxMode,
): Promise<{ id: string; name: string; mode: DocxMode }> {
  const upload = pendingUploads.get(tempPath);
  if (!upload) {
    throw new ServiceError(
      'NOT_FOUND',
      'No pending upload at that path (it may have been canceled or already confirmed)',
    );
  }
  const { workspaceId, name, extractedContent } = upload;
  if (askedMode === 'markdown' && extractedContent.trim() === '') {
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      'No text could be extracted from this DOCX. Choose "Keep as Word document" instead, or upload a different file.',
    );
  }
  // Before anything is awaited, so that a double click makes one document.
  pendingUploads.delete(tempPath);

  const id = generateId();
  let filePath: string;
  try {
    filePath = promoteTempFile(tempPath, id, 'docx');
  } catch (cause) {
    deleteStoredFile(tempPath);
    throw new ServiceError('INTERNAL_SERVER_ERROR', `Failed to promote staged upload: ${messageOf(cause)}`, {
      cause,
    });
  }

  let mode = askedMode;
  let content = extractedContent;
  let warnings: DocumentRow['warnings'] = null;
  if (mode === 'tiptap') {
    try {
      const imported = await importDocxToBlockNote(filePath, id);
      content = JSON.stringify(imported.document);
      warnings = importWarnings(imported.warnings);
    } catch (err) {
      log.warn({ err }, 'A Word file could not be made editable and is kept as a file');
      mode = 'file';
      warnings = [{ kind: 'docx_import_failed', message: messageOf(err) }];
    }
  }
  insertWordDocument(id, {
    workspaceId,
    name,
    originalName: name,
    docxMode: mode,
    content,
    filePath,
    warnings,
  });
  return { id, name, mode };
}

/** An editable document beside one that is kept as a Word file, which stays as it is. */
export async function convertToTiptap(
  artifactId: string,
): Promise<{ id: string; name: string; warnings: string[] }> {
  const source = requireArtifact(artifactId, 'Artifact not found');
  const { workspaceId, name, filePath: sourcePath } = source;
  if (!isKeptAsWordFile(source) || !sourcePath) {
    throw new ServiceError('BAD_REQUEST', 'convertToTiptap only runs on file-mode DOCX artifacts.');
  }
  const id = generateId();
  // Copied first: an agent may patch the source while it is read.
  let filePath: string;
  try {
    filePath = copyFileToStorage(sourcePath, id, 'docx').destPath;
  } catch (cause) {
    throw new ServiceError('INTERNAL_SERVER_ERROR', `Failed to read source DOCX: ${messageOf(cause)}`, {
      cause,
    });
  }
  const { document, warnings } = await importDocxToBlockNote(filePath, id).catch((cause: unknown) => {
    log.warn({ err: cause, artifactId }, 'A Word file could not be made editable');
    deleteStoredFile(filePath);
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      `This DOCX cannot be parsed into a block document. ${messageOf(cause)}`,
      { cause },
    );
  });
  insertWordDocument(id, {
    workspaceId,
    name,
    originalName: source.originalName ?? name,
    docxMode: 'tiptap',
    content: JSON.stringify(document),
    filePath,
    warnings: importWarnings(warnings),
    convertedFromArtifactId: artifactId,
  });
  return { id, name, warnings };
}

/**
 * The block document of a Word file. Its pictures become attachments of `artifactId`, all or none.
 * Fails when the file cannot be read.
 */
export async function importDocxToBlockNote(
  filePath: string,
  artifactId: string,
): Promise<{ document: BlockDocument; warnings: string[] }> {
  const { document, pictures, warnings } = await extractWordBlocks(filePath, attachmentUrl(artifactId, ''));
  getDb().transaction((tx) => {
    for (const picture of pictures) putAttachment(tx, { artifactId, ...picture });
  });
  return { document, warnings };
}

const importWarnings = (messages: string[]) =>
  messages.length > 0 ? messages.map((message) => ({ kind: 'docx_import', message })) : null;

type WordDocument = Pick<
  DocumentRow,
  'workspaceId' | 'name' | 'originalName' | 'docxMode' | 'content' | 'warnings'
> & {
  filePath: string;
  convertedFromArtifactId?: string;
};

/** When it fails, neither the file nor its pictures stay behind. */
function insertWordDocument(id: string, fields: WordDocument): void {
  const document = { ...fields, id, type: 'document', fileFormat: 'docx' } as const;
  const now = timestamp();
  try {
    insertDocument({
      isImported: true,
      ...document,
      ...prepareArtifactContent(document),
      fileSize: statSync(fields.filePath).size,
      createdAt: now,
      lastModified: now,
    });
  } catch (error) {
    deleteStoredFile(fields.filePath);
    deleteAttachmentsForArtifact(getDb(), id);
    throw error;
  }
}
