/*
 * Shortcuts over the real datasetService for one fixed workspace and chat: put a source file in
 * place, import inline rows, and query them back.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getWorkspaceDir } from '#main/config/index.ts';
import type { DatasetRow } from '#shared/schemas/dataset.ts';
import type { DatasetContext } from './datasetContext.ts';
import { datasetService } from './datasetService.ts';
import type { ImportInput } from './importDataset.ts';

export const chat: DatasetContext = { workspaceId: 'w', sessionId: 'chat' };

/** Puts a file where the owner would, and answers its path. */
export function giveFile(name: string, content: string | Uint8Array, workspaceId = chat.workspaceId): string {
  const path = join(getWorkspaceDir(workspaceId), 'files', name);
  // Creates no folders, so the workspace's files folder must exist already.
  writeFileSync(path, content);
  return path;
}

/**
 * Fields in `more` win, the name and source included.
 */
export const importRows = (rows: DatasetRow[], more: Partial<ImportInput> = {}, context = chat) =>
  datasetService.importDataset(context, { name: 'Orders', source: { kind: 'inline', rows }, ...more });

export const ask = async (datasetId: string, sql = 'SELECT * FROM data'): Promise<DatasetRow[]> =>
  (await datasetService.query(chat, { datasetId, sql })).rows;
