import { statSync } from 'node:fs';
import { join } from 'node:path';
import { and, eq, or, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs, knowledgeVaults } from '#main/db/index.ts';
import { isTableFile } from '#main/knowledge/index.ts';
import type { DatasetMetadata } from '#shared/schemas/dataset.ts';
import type { DatasetContext } from './datasetContext.ts';
import { findDataset, findDatasetByName } from './datasetRecords.ts';
import { importDataset } from './importDataset.ts';
import { sourceOfFile } from './sourceOfFile.ts';

const WORKSPACE = { scopeKind: 'workspace', scopeId: null } as const;

/** No list that the owner has imported is called by a path. */
const nameOfTable = sql<string>`${knowledgeVaults.name} || '/' || ${knowledgeDocs.sourcePath}`;

const findTable = (workspaceId: string, docId: string, datasetName: string) =>
  getDb()
    .select({ name: nameOfTable, sourcePath: knowledgeDocs.sourcePath, rootPath: knowledgeVaults.rootPath })
    .from(knowledgeDocs)
    .innerJoin(knowledgeVaults, eq(knowledgeVaults.id, knowledgeDocs.sourceVaultId))
    .where(
      and(
        eq(knowledgeDocs.workspaceId, workspaceId),
        eq(knowledgeDocs.active, true),
        or(eq(knowledgeDocs.id, docId), eq(nameOfTable, datasetName)),
      ),
    )
    .get();

export const isOfPaper = ({ workspaceId, name }: DatasetMetadata): boolean =>
  findTable(workspaceId, '', name) !== undefined;

/**
 * A table in a connected folder has one dataset, which follows its file: whoever wants a sum need not import anything,
 * and gets that of today. Answers its id for that of the knowledge document or of the dataset; nothing for any other id.
 */
export async function datasetOfPaper(
  { workspaceId, signal }: DatasetContext,
  id: string,
): Promise<{ datasetId: string; isNew: boolean } | undefined> {
  const asked = findDataset(id);
  const table = findTable(workspaceId, id, asked?.workspaceId === workspaceId ? asked.name : '');
  if (!table?.sourcePath || !isTableFile(table.sourcePath)) return undefined;
  const path = join(table.rootPath, table.sourcePath);
  const known = findDatasetByName(workspaceId, table.name, WORKSPACE);
  // A copy may bring an old time along, but not that of its last change on this disk.
  const changed = statSync(path, { throwIfNoEntry: false })?.ctime.toISOString();
  if (known && (!changed || changed < known.updatedAt)) return { datasetId: known.id, isNew: false };
  const { datasetId } = await importDataset(
    { workspaceId, signal },
    { name: table.name, source: sourceOfFile(path), mode: 'replace' },
  );
  return { datasetId, isNew: !known };
}
