import { and, eq, exists, gt, lte, ne, or, sql } from 'drizzle-orm';
import { alias } from 'drizzle-orm/sqlite-core';
import { datasetLineage, datasets, getDb, knowledgeDocs, knowledgeVaults } from '#main/db/index.ts';
import { isTableFile, knowledgeDocText } from '#main/knowledge/index.ts';
import { artifactText } from '#main/tools/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import type { DocumentRow } from '../documentRecord.ts';
import { differsFromTable } from './differsFromTable.ts';

/**
 * The names of the data that an agent rested a document on, and that changed since the document was last written. Its
 * figures were typed, so nothing else tells the owner that they may be old.
 */
export function changedSources(document: DocumentRow): string[] {
  if (!document.createdBySessionId && !document.createdByRunId) return [];
  const asked = askedData(document);
  const tables = changedTables(document);
  const text = tables.length > 0 ? artifactText(document) : '';
  const isAsked = ({ path }: (typeof tables)[number]) =>
    asked.some(({ name }) => name === path || name.startsWith(`${path}/`));
  const names = [
    ...asked.filter(({ isImportedSince }) => isImportedSince).map(({ name }) => name),
    // A short table stands in the prompt, and nobody had to ask it for anything.
    ...tables
      .filter((table) => isAsked(table) || differsFromTable(text, knowledgeDocText(table)))
      .map(({ path }) => path),
  ];
  return [...new Set(names)];
}

/** What the work that wrote the document had asked before. */
function askedData(document: DocumentRow): { name: string; isImportedSince: boolean }[] {
  const { workspaceId, createdBySessionId: sessionId, createdByRunId: runId, createdAt } = document;
  const contentTime = contentTimeOf(document);
  const asked = alias(datasetLineage, 'asked');
  const imported = alias(datasetLineage, 'imported');
  const isSameWork = or(
    runId ? eq(asked.runId, runId) : undefined,
    sessionId ? eq(sql`${asked.detailsJson} ->> '$.sessionId'`, sessionId) : undefined,
  );
  const db = getDb();
  const importedSince = db
    .select({ id: imported.id })
    .from(imported)
    .where(
      and(
        eq(imported.datasetId, datasets.id),
        gt(imported.createdAt, contentTime),
        eq(imported.op, 'import'),
      ),
    );
  return db
    .select({ name: datasets.name, importedSince: sql<number>`${exists(importedSince)}` })
    .from(datasets)
    .where(
      and(
        eq(datasets.workspaceId, workspaceId),
        ne(datasets.status, 'deleted'),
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
    .map(({ name, importedSince: isImportedSince }) => ({ name, isImportedSince: isImportedSince === 1 }));
}

/** The tables in connected folders whose files brought another text since, by the path that names their data. */
function changedTables(document: DocumentRow) {
  const { id, updatedAt, createdAt, sourcePath, workspaceId, active } = knowledgeDocs;
  const contentTime = contentTimeOf(document);
  return getDb()
    .select({ id, updatedAt, sourcePath, path: sql<string>`${knowledgeVaults.name} || '/' || ${sourcePath}` })
    .from(knowledgeDocs)
    .innerJoin(knowledgeVaults, eq(knowledgeVaults.id, knowledgeDocs.sourceVaultId))
    .where(
      and(
        eq(workspaceId, document.workspaceId),
        eq(active, true),
        gt(updatedAt, contentTime),
        lte(createdAt, contentTime),
      ),
    )
    .all()
    .filter((table) => isTableFile(table.sourcePath));
}
