/*
 * Brings text into Knowledge along two paths. An upload is put under a generated name in the
 * uploads folder, read there, removed again, then converted and inserted as a new row. A workspace
 * document is moved instead: one transaction checks it, adds its text as a knowledge document,
 * writes the audit entry and deletes the original. Both paths tie the record of outside text to
 * the new row's id, so that call has to follow the insert.
 */
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { and, eq } from 'drizzle-orm';
import { getAppConfig } from '#main/config/index.ts';
import { artifactAttachments, artifacts, auditTrail, getDb, snapshot } from '#main/db/index.ts';
import { assertImportableFile, BINARY_FORMATS, extractText } from '#main/files/index.ts';
import { markOutsideText, passOnOutsideText, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  type KnowledgeActivationMode,
  type KnowledgeUpload,
  MOVABLE_DOCUMENT_TYPES,
} from '#shared/knowledge/index.ts';
import { convertText } from './convertText.ts';
import { addKnowledgeDoc, insertDocRow, type KnowledgeDoc } from './docStore.ts';

const log = createLogger('knowledge-docs');

export const NO_TEXT_IN_FILE =
  'Could not extract any text from this file (it may be scanned, image-only, password-protected, or empty).';

/**
 * Blank text is refused here because `convertText` would accept it and give back empty content,
 * which would then be stored as an empty document.
 */
export async function uploadKnowledgeFile(upload: KnowledgeUpload): Promise<KnowledgeDoc> {
  const { workspaceId, fileName, format, folder, title, fileMtime } = upload;
  const text = await textOfUpload(upload);
  if (text.trim() === '') {
    log.warn({ format, fileName }, 'Knowledge-doc upload produced empty content');
    throw new ServiceError('BAD_REQUEST', NO_TEXT_IN_FILE);
  }
  // The extracted text stays in `contentOriginal` beside the converted form. A missing title comes
  // from the file name without its last extension: "report.v2.pdf" gives "report.v2", while ".env"
  // stays whole, as the pattern wants a character before the dot.
  const doc = insertDocRow({
    ...(await convertText(text)),
    workspaceId,
    title: title || fileName.replace(/(?<=.)\.[^.]*$/, '') || 'Untitled',
    folder,
    fileMtime,
    contentOriginal: text,
  });
  markOutsideText(workspaceId, { type: 'context_file', id: doc.id });
  return doc;
}

async function textOfUpload({ fileBase64 = '', sourcePath, format }: KnowledgeUpload): Promise<string> {
  // Only a name of our own goes into the path.
  const known = BINARY_FORMATS[`.${format.toLowerCase()}`];
  // An unknown format ends as empty text, so the caller reports it with the same message as a file
  // without text.
  if (!known) return '';
  const file = path.join(getAppConfig().userDataDir, 'uploads', `${generateId()}.${known}`);
  try {
    await mkdir(path.dirname(file), { recursive: true });
    if (sourcePath) {
      // A file on disk is checked before it is copied, and the copy once more below; base64
      // content meets only the second check.
      assertImportableFile(sourcePath);
      await copyFile(sourcePath, file);
    } else await writeFile(file, fileBase64, 'base64');
    assertImportableFile(file);
    // Only an undefined `indexText` falls back to `content`; an empty one is kept and leads to the
    // refusal.
    const { content, indexText = content } = await extractText(file, known);
    return indexText;
  } finally {
    // Runs after success and failure alike. `force` accepts that the file may never have been
    // written, and the catch keeps a failed removal from replacing the result or the first error.
    await rm(file, { force: true }).catch(() => {});
  }
}

const MOVE_REFUSALS = {
  not_found: 'This document is no longer there.',
  not_text: 'Only text documents can move to Knowledge. Export this one, then add the file to Knowledge.',
  has_file: 'This document is an imported file. Add the file itself to Knowledge instead.',
  has_images: 'This document has images, which Knowledge cannot keep. Copy its text into Knowledge instead.',
};

/**
 * `reason` lets a caller tell the refusals apart without reading the message; only a missing
 * document maps to NOT_FOUND.
 */
export class MoveToKnowledgeError extends ServiceError {
  readonly reason: keyof typeof MOVE_REFUSALS;

  constructor(reason: keyof typeof MOVE_REFUSALS) {
    super(reason === 'not_found' ? 'NOT_FOUND' : 'PRECONDITION_FAILED', MOVE_REFUSALS[reason]);
    this.reason = reason;
  }
}

const AUDITED_FIELDS = [
  'name',
  'type',
  'folder',
  'tags',
  'createdAt',
  'lastModified',
  'createdBySessionId',
] as const;

/** Turns a workspace document into a knowledge document: all of it happens, or nothing. */
export function moveArtifactToKnowledge(
  workspaceId: string,
  artifactId: string,
  folder: string,
  activationMode: KnowledgeActivationMode,
  prepare: (content: string) => string,
): KnowledgeDoc {
  // The callback is synchronous, and a throw at any step rolls back. `immediate` takes the write
  // lock before the first read, so no other writer can change the artifact between checks and
  // deletion.
  return getDb().transaction(
    (db) => {
      // Matches on the workspace too, so an id from another workspace counts as not found. The
      // deletion below reuses it.
      const isArtifact = and(eq(artifacts.id, artifactId), eq(artifacts.workspaceId, workspaceId));
      const artifact = db.select().from(artifacts).where(isArtifact).get();
      if (!artifact) throw new MoveToKnowledgeError('not_found');
      if (!MOVABLE_DOCUMENT_TYPES.has(artifact.type)) throw new MoveToKnowledgeError('not_text');
      if (artifact.filePath || artifact.fileFormat) throw new MoveToKnowledgeError('has_file');
      const isAttached = eq(artifactAttachments.artifactId, artifactId);
      if (db.select({ id: artifactAttachments.id }).from(artifactAttachments).where(isAttached).get()) {
        throw new MoveToKnowledgeError('has_images');
      }

      // An unsaved draft wins over the saved content, even when the draft is an empty string,
      // since `??` passes over only null and undefined.
      const doc = addKnowledgeDoc({
        workspaceId,
        title: artifact.name,
        content: prepare(artifact.draftContent ?? artifact.content ?? ''),
        folder,
        activationMode,
        createdBySessionId: artifact.createdBySessionId,
        createdByRunId: artifact.createdByRunId,
      });
      passOnOutsideText(workspaceId, [artifactId], { type: 'context_file', id: doc.id });
      auditTrail.auditStrict(workspaceId, {
        action: 'artifact.delete',
        outcome: 'success',
        reason: 'Moved to Knowledge',
        objectType: 'artifact',
        objectId: artifactId,
        objectName: artifact.name,
        objectSnapshot: snapshot(artifact, AUDITED_FIELDS),
        runId: artifact.createdByRunId,
        trigger: 'manual',
        details: { movedToKnowledgeDocId: doc.id },
      });
      // Comes last: the steps above still work from the artifact, and if one throws it stays in
      // place.
      db.delete(artifacts).where(isArtifact).run();
      return doc;
    },
    { behavior: 'immediate' },
  );
}
