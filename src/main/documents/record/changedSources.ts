import { and, eq, exists, gt, lte, ne, or, sql } from 'drizzle-orm';
import { alias } from 'drizzle-orm/sqlite-core';
import { datasetLineage, datasets, getDb } from '#main/db/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import type { DocumentRow } from '../documentRecord.ts';

/**
 * The names of the data that an agent asked before it wrote a document, and that were imported anew since the document
 * was last changed. Its figures were typed, so nothing else tells the owner that they may be old.
 */
export function changedSources(document: DocumentRow): string[] {
  const { workspaceId, createdBySessionId: sessionId, createdByRunId: runId, createdAt } = document;
  if (!sessionId && !runId) return [];
  const contentTime = contentTimeOf(document);
  const asked = alias(datasetLineage, 'asked');
  const imported = alias(datasetLineage, 'imported');
  const isSameWork = or(
    runId ? eq(asked.runId, runId) : undefined,
    sessionId ? eq(sql`${asked.detailsJson} ->> '$.sessionId'`, sessionId) : undefined,
  );
  const db = getDb();
  return db
    .select({ name: datasets.name })
    .from(datasets)
    .where(
      and(
        eq(datasets.workspaceId, workspaceId),
        ne(datasets.status, 'deleted'),
        gt(datasets.updatedAt, contentTime),
        exists(
          db
            .select({ id: imported.id })
            .from(imported)
            .where(
              and(
                eq(imported.datasetId, datasets.id),
                gt(imported.createdAt, contentTime),
                eq(imported.op, 'import'),
              ),
            ),
        ),
        exists(
          db
            .select({ id: asked.id })
            .from(asked)
            .where(
              and(
                eq(asked.datasetId, datasets.id),
                lte(asked.createdAt, createdAt),
                eq(asked.op, 'query'),
                isSameWork,
              ),
            ),
        ),
      ),
    )
    .all()
    .map(({ name }) => name);
}
