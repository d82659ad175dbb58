import { statSync } from 'node:fs';
import { join } from 'node:path';
import { and, eq, or, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs, knowledgeVaults } from '#main/db/index.ts';
import { isTableFile } from '#main/knowledge/index.ts';
import type { DatasetMetadata } from '#shared/schemas/dataset.ts';
import type { DatasetContext } from './datasetContext.ts';
import { findDataset, findDatasetByName, lastImportOf } from './datasetRecords.ts';
import { importDataset, READING } from './importDataset.ts';
import { sourceOfFile } from './sourceOfFile.ts';

const WORKSPACE = { scopeKind: 'workspace', scopeId: null } as const;

/** No list that the owner has imported is called by a path. */
const nameOfTable = sql<string>`${knowledgeVaults.name} || '/' || ${knowledgeDocs.sourcePath}`;

/** The first sheet of a workbook goes by the file alone, each other one by its own name after that. */
const SHEET = /(?<=^[\da-f-]{36}|\.xlsx)\/([^/]+)$/i;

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
  findTable(workspaceId, '', name.replace(SHEET, '')) !== undefined;

/**
 * A table in a connected folder has one dataset, which follows its file: whoever wants a sum need not import anything,
 * and gets that of today. Answers its id for that of the knowledge document or of the dataset; nothing for any other id.
 */
export async function datasetOfPaper(
  { workspaceId, signal }: DatasetContext,
  id: string,
): Promise<{ datasetId: string; isNew: boolean } | undefined> {
  const asked = findDataset(id);
  const askedName = asked?.workspaceId === workspaceId ? asked.name : '';
  const sheetName = SHEET.exec(askedName || id)?.[1];
  const table = findTable(workspaceId, id.replace(SHEET, ''), askedName.replace(SHEET, ''));
  if (!table?.sourcePath || !isTableFile(table.sourcePath)) return undefined;
  const path = join(table.rootPath, table.sourcePath);
  const name = sheetName ? `${table.name}/${sheetName}` : table.name;
  const known = findDatasetByName(workspaceId, name, WORKSPACE);
  // A copy may bring an old time along, but not that of its last change on this disk.
  const changed = statSync(path, { throwIfNoEntry: false })?.ctime.toISOString();
  const isOfToday = (one: DatasetMetadata) =>
    one.profile.reading === READING && (changed ?? '') < (lastImportOf(one.id) ?? '');
  if (known && (!changed || isOfToday(known))) return { datasetId: known.id, isNew: false };
  const { datasetId } = await importDataset(
    { workspaceId, signal },
    { name, source: { ...sourceOfFile(path), ...(sheetName && { sheetName }) }, mode: 'replace' },
  );
  return { datasetId, isNew: !known };
}
