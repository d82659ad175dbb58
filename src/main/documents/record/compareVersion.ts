import { and, eq } from 'drizzle-orm';
import { entityVersions, getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { artifactText } from '#main/tools/index.ts';
import { isBlockNoteDocumentJson } from '#shared/documents/index.ts';
import { requireArtifact, type StoredArtifact, VersionSnapshotSchema } from './readArtifacts.ts';

/** What a version says, and what the document says now, with what the owner has typed and not saved. */
export function compareArtifactVersion(
  artifactId: string,
  versionId: string,
): { version: string; now: string } {
  const document = requireArtifact(artifactId);
  const { id, entityType, entityId, snapshot } = entityVersions;
  const kept = getDb()
    .select({ snapshot })
    .from(entityVersions)
    .where(and(eq(id, versionId), eq(entityType, 'artifact'), eq(entityId, artifactId)))
    .get();
  if (!kept) throw new ServiceError('NOT_FOUND', 'Version not found');
  const version = VersionSnapshotSchema.parse(JSON.parse(kept.snapshot)).content;
  return {
    version: textOf(document, version),
    now: textOf(document, document.draftContent ?? document.content),
  };
}

/** A version from before block documents holds markdown, so each is read as what it is. */
const textOf = ({ type, workspaceId }: StoredArtifact, content: string): string =>
  artifactText({
    type,
    content,
    workspaceId,
    contentFormat: isBlockNoteDocumentJson(content) ? 'blocknote' : null,
  });
