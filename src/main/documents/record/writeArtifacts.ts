/** The owner's writes to one document. Each runs without a pause, so nothing falls between a check and its write. */
import { and, eq } from 'drizzle-orm';
import { artifacts, entityVersions, getDb, timestamp } from '#main/db/index.ts';
import {
  insertDocument,
  isBlockNoteArtifact,
  normalizeArtifactContent,
  prepareArtifactContent,
  restoreFileVersion,
} from '#main/files/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { saveArtifactVersion, saveFileVersion } from '#main/tools/index.ts';
import {
  type ArtifactUpdate,
  isBlockNoteDocumentJson,
  isEffectivelyEmpty,
  type NewArtifact,
} from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  contentTimeOf,
  type DocumentLifecycle,
  isKeptAsWordFile,
  nextContentTime,
  nextLifecycleStages,
} from '#shared/schemas/artifact.ts';
import { marpToPresentation } from '#shared/slides/index.ts';
import { type DocumentRow, writeArtifactContent } from '../documentRecord.ts';
import { getArtifact, requireArtifact, type StoredArtifact, VersionSnapshotSchema } from './readArtifacts.ts';
import { standingWarnings } from './standingWarnings.ts';

const NO_DRAFT = {
  draftContent: null,
  draftSavedAt: null,
  draftContentFormat: null,
  draftContentOriginal: null,
};

const setFields = (id: string, fields: Partial<DocumentRow>) =>
  getDb().update(artifacts).set(fields).where(eq(artifacts.id, id)).run();

export function assertFolderName(name: string): void {
  if (name.trim() === '' || name.includes('/')) {
    throw new ServiceError('BAD_REQUEST', 'Give the folder a name, without "/" in it.');
  }
}

export function createArtifact(input: NewArtifact): StoredArtifact {
  const { type } = input;
  if (type === 'folder') assertFolderName(input.name);
  const isSlideMarkdown =
    type === 'slides' && input.content.trim() !== '' && !isPresentationJson(input.content);
  const content = isSlideMarkdown ? presentationJsonOf(input.content) : input.content;
  const now = timestamp();
  return insertDocument({
    ...input,
    ...prepareArtifactContent({ type, content }),
    id: generateId(),
    createdAt: now,
    lastModified: now,
    // With a content time of its own, a new tag or stage does not make the open editor's first save stale.
    contentModifiedAt: now,
  }) as StoredArtifact;
}

/** Refuses a write that was prepared from another content than the one that stands now. */
export function assertContentUnchanged(document: StoredArtifact, expectedContentTime: string): void {
  if (contentTimeOf(document) === expectedContentTime) return;
  throw new ServiceError(
    'CONFLICT',
    'Artifact has been modified since it was loaded. Reload to see the latest version.',
  );
}

/** Null when there is no such document and no content time was expected. */
export function updateArtifact({
  id,
  contentModifiedAtExpected,
  keepReplaced,
  content,
  ...fields
}: ArtifactUpdate) {
  const updated = getDb().transaction((tx) => {
    if (contentModifiedAtExpected !== undefined) {
      assertContentUnchanged(requireArtifact(id), contentModifiedAtExpected);
    }
    const before = getArtifact(id);
    if (!before) return null;
    if (before.type === 'folder' && fields.name !== undefined) assertFolderName(fields.name);
    if (keepReplaced && content !== undefined)
      saveArtifactVersion(id, before.content, 'Replaced by your version');
    const now = content === undefined ? timestamp() : nextContentTime(before);
    const written = content === undefined ? undefined : storedForm(before, content);
    const { name, type, lastModified, contentModifiedAt } = artifacts;
    return tx
      .update(artifacts)
      .set({
        ...(written && {
          ...written,
          contentModifiedAt: now,
          ...NO_DRAFT,
          warnings: standingWarnings(before.warnings, before, { ...before, ...written }),
        }),
        ...fields,
        lastModified: now,
      })
      .where(eq(artifacts.id, id))
      .returning({ id: artifacts.id, name, type, lastModified, contentModifiedAt })
      .get();
  });
  eventBus.emit({ type: 'artifact.updated', artifactId: id });
  return updated;
}

/** Keeps what the owner has typed and not saved. It is no change of the document: no time moves, nobody is told. */
export function saveArtifactDraft(id: string, draft: string): { draftSavedAt: string } {
  const document = requireArtifact(id);
  const { type } = document;
  if (isEffectivelyEmpty(draft, type) && !isEffectivelyEmpty(document.content, type)) {
    throw new ServiceError(
      'BAD_REQUEST',
      `Refusing to persist an effectively-empty draft over non-empty content for artifact ${id} (type=${type}). Clear the draft via clearDraft, or save an explicit empty via update.`,
    );
  }
  const { content, contentFormat } = storedForm(document, draft);
  const draftSavedAt = timestamp();
  setFields(id, { draftContent: content, draftContentFormat: contentFormat ?? null, draftSavedAt });
  return { draftSavedAt };
}

export function clearArtifactDraft(id: string): void {
  setFields(id, NO_DRAFT);
}

/** Answers the content as it is now stored. What stood before becomes a version, so this can be undone. */
export function restoreArtifactVersion(artifactId: string, versionId: string): string {
  const restored = getDb().transaction((tx) => {
    const document = requireArtifact(artifactId, 'Artifact not found');
    const { id, entityType, entityId, snapshot } = entityVersions;
    const version = tx
      .select({ snapshot })
      .from(entityVersions)
      .where(and(eq(id, versionId), eq(entityType, 'artifact'), eq(entityId, artifactId)))
      .get();
    if (!version) throw new ServiceError('NOT_FOUND', 'Version not found');
    // A version from before block documents holds markdown.
    const stored = storedForm(document, VersionSnapshotSchema.parse(JSON.parse(version.snapshot)).content);
    const { filePath } = document;
    if (filePath && isKeptAsWordFile(document)) {
      saveFileVersion(artifactId, { ...document, filePath }, 'Before restore');
      writeArtifactContent(tx, artifactId, stored);
      setFields(artifactId, { fileSize: restoreFileVersion(filePath, versionId) });
    } else {
      saveArtifactVersion(artifactId, document.content, 'Before restore');
      writeArtifactContent(tx, artifactId, stored);
    }
    return stored.content;
  });
  eventBus.emit({ type: 'artifact.updated', artifactId });
  return restored;
}

export function setArtifactLifecycle(id: string, lifecycle: DocumentLifecycle): StoredArtifact {
  const document = requireArtifact(id);
  const current = document.lifecycle;
  const allowed = nextLifecycleStages(current);
  if (!allowed.includes(lifecycle)) {
    throw new ServiceError(
      'BAD_REQUEST',
      `Cannot transition from "${current ?? 'none'}" to "${lifecycle}". Allowed transitions: ${allowed.join(', ') || 'none'}`,
    );
  }
  // No open editor hears of this, so the content time that it holds must stay true.
  setFields(id, { lifecycle, lastModified: timestamp(), contentModifiedAt: contentTimeOf(document) });
  eventBus.emit({ type: 'artifact.lifecycle_changed', artifactId: id, lifecycle });
  return requireArtifact(id);
}

/** Stores a deck of slide markdown as a presentation. It says the same, so its content time and draft stay. */
export function migrateSlideArtifact(id: string): { content: string; migrated: boolean } {
  const { type, content: before } = requireArtifact(id);
  if (type !== 'slides') throw new ServiceError('BAD_REQUEST', `Artifact is type '${type}', not slides.`);
  if (isPresentationJson(before)) return { content: before, migrated: false };
  const content = presentationJsonOf(before);
  setFields(id, { content, lastModified: timestamp() });
  eventBus.emit({ type: 'artifact.updated', artifactId: id });
  return { content, migrated: true };
}

const isPresentationJson = (content: string) => content.trimStart().startsWith('{');
const presentationJsonOf = (slideMarkdown: string) => JSON.stringify(marpToPresentation(slideMarkdown));

/** A text as this document stores it; with a format only where that is to be set. */
function storedForm(
  document: StoredArtifact,
  text: string,
): { content: string; contentFormat?: 'blocknote' } {
  if (!isBlockNoteArtifact(document)) return { content: text };
  const content = normalizeArtifactContent(text);
  // Blocks that the schema refuses were read as markdown: the document would show its own JSON.
  if (content !== text && isBlockNoteDocumentJson(text)) {
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      'This document holds something that cannot be stored. Undo your last change and save again.',
    );
  }
  return { content, contentFormat: 'blocknote' };
}
