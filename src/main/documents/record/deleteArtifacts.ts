/*
 * Deletes documents and folders with their dependent rows, audit records and disk files. Callers
 * read rows through one shared query, then pass them on with an object type and optional audit
 * details. A single transaction audits and removes the rows; disk cleanup then works from the
 * copies in memory. The dependent-row cleanup can also run alone, inside a caller's own
 * transaction.
 */
import { and, eq, type SQL } from 'drizzle-orm';
import {
  artifactAppBindings,
  artifacts,
  auditTrail,
  entityVersions,
  getDb,
  snapshot,
} from '#main/db/index.ts';
import { deleteStoredFile } from '#main/files/index.ts';
import { buildArtifactListProjection } from '../documentRecord.ts';
import { cleanupSlideThumbnailCache } from '../export/slideThumbnails.ts';
import { deleteAttachmentsForArtifact } from './attachments.ts';
import { deleteClaims } from './documentClaims.ts';

const AUDITED_FIELDS = [
  'name',
  'type',
  'folder',
  'tags',
  'fileFormat',
  'fileSize',
  'originalName',
  'createdAt',
  'lastModified',
  'createdBySessionId',
] as const;

/**
 * An undefined condition sets no filter, so the query would return the rows of every workspace.
 */
export const findArtifacts = (condition: SQL | undefined) =>
  getDb().select(buildArtifactListProjection()).from(artifacts).where(condition).all();

interface Deletion {
  row: ReturnType<typeof findArtifacts>[number];
  objectType: 'artifact' | 'folder';
  details?: Record<string, unknown>;
}

/**
 * The one way to delete documents. Rows, what hangs on them and the audit records go together or not at all;
 * what lies on the disk goes after that.
 */
export function deleteArtifactRows(deletions: Deletion[]): void {
  getDb().transaction((tx) => {
    for (const { row, objectType, details } of deletions) {
      // The snapshot comes from the row as the caller read it, not from a fresh read here.
      auditTrail.auditStrict(row.workspaceId, {
        action: 'artifact.delete',
        outcome: 'success',
        objectType,
        objectId: row.id,
        objectName: row.name,
        objectSnapshot: snapshot(row, AUDITED_FIELDS),
        runId: row.createdByRunId,
        trigger: 'manual',
        ...(details && { details }),
      });
      deleteBelongings(tx, row.id);
      tx.delete(artifacts).where(eq(artifacts.id, row.id)).run();
    }
  });
  // A rollback cannot bring back a file, so a throw in the transaction must end the call before
  // this loop.
  for (const { row } of deletions) {
    if (row.filePath) deleteStoredFile(row.filePath);
    if (row.type === 'slides') cleanupSlideThumbnailCache(row.id);
  }
}

/** The rows that hang on a document. */
export function deleteBelongings(tx: Parameters<typeof deleteClaims>[0], id: string): void {
  deleteAttachmentsForArtifact(tx, id);
  deleteClaims(tx, id);
  tx.delete(artifactAppBindings).where(eq(artifactAppBindings.artifactId, id)).run();
  // The id alone is not enough: versions of other entity types share this table.
  tx.delete(entityVersions)
    .where(and(eq(entityVersions.entityType, 'artifact'), eq(entityVersions.entityId, id)))
    .run();
}

/** One that is gone already is no failure. */
export function deleteArtifact(id: string): void {
  // An unknown id gives an empty list, so both loops run zero times and no audit record is
  // written.
  deleteArtifactRows(findArtifacts(eq(artifacts.id, id)).map((row) => ({ row, objectType: 'artifact' })));
}
