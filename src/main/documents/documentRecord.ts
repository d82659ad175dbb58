import { eq, sql } from 'drizzle-orm';
import { artifacts, type getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { saveArtifactVersion } from '#main/tools/index.ts';
import { nextContentTime } from '#shared/schemas/artifact.ts';
import { standingWarnings } from './record/standingWarnings.ts';

export type DocumentRow = typeof artifacts.$inferSelect;

/**
 * The one way to replace a document's content. The owner's unsaved edit makes way and is kept as a version.
 * The caller publishes the change.
 */
export function writeArtifactContent(
  db: Pick<ReturnType<typeof getDb>, 'transaction'>,
  artifactId: string,
  {
    content,
    contentFormat,
    warnings,
  }: { content: string; contentFormat?: string; warnings?: DocumentRow['warnings'] | undefined },
): { contentModifiedAt: string } {
  const isDocument = eq(artifacts.id, artifactId);
  return db.transaction((tx) => {
    const before = tx.select().from(artifacts).where(isDocument).get();
    if (!before) throw new ServiceError('NOT_FOUND', `Artifact not found: ${artifactId}`);
    if (before.draftContent && before.draftContent !== content) {
      saveArtifactVersion(artifactId, before.draftContent, 'Unsaved edits');
    }
    const time = nextContentTime(before);
    tx.update(artifacts)
      .set({
        content,
        lastModified: time,
        contentModifiedAt: time,
        draftContent: null,
        draftSavedAt: null,
        draftContentFormat: null,
        draftContentOriginal: null,
        ...(contentFormat !== undefined && { contentFormat }),
        warnings:
          warnings === undefined
            ? standingWarnings(before.warnings, before, {
                ...before,
                content,
                ...(contentFormat && { contentFormat }),
              })
            : warnings,
      })
      .where(isDocument)
      .run();
    return { contentModifiedAt: time };
  });
}

/**
 * The columns of a list of documents. `idx_artifacts_list` holds exactly these: one that it lacks would make
 * the list read through every document's text.
 */
export function buildArtifactListProjection() {
  const { id, workspaceId, name, type, tags, folder, lifecycle, warnings, content, draftContent } = artifacts;
  const { createdAt, lastModified, contentModifiedAt, createdBySessionId, createdByRunId } = artifacts;
  const { fileFormat, filePath, fileSize, originalName, docxMode } = artifacts;
  return {
    id,
    workspaceId,
    name,
    type,
    tags,
    folder,
    lifecycle,
    warnings,
    createdAt,
    lastModified,
    contentModifiedAt,
    createdBySessionId,
    createdByRunId,
    fileFormat,
    filePath,
    fileSize,
    originalName,
    docxMode,
    contentLength: sql<number>`length(${content})`,
    hasDraft: sql`${draftContent} is not null`.mapWith(Boolean),
  };
}
