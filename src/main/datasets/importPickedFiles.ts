import { parse } from 'node:path';
import { desktop } from '#main/contracts/desktop.ts';
import type { ImportSource } from '#shared/schemas/dataset.ts';
import { datasetService } from './datasetService.ts';

const SOURCE_OF_ENDING: Record<string, (path: string) => ImportSource> = {
  csv: (path) => ({ kind: 'csv', path }),
  tsv: (path) => ({ kind: 'csv', path, delimiter: '\t' }),
  json: (path) => ({ kind: 'json', path }),
  jsonl: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  ndjson: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  xlsx: (path) => ({ kind: 'xlsx', path }),
};

export interface PickedImports {
  canceled: boolean;
  imported: { name: string; rowCount: number }[];
  failures: { name: string; reason: string }[];
}

/** Lets the owner pick data files, and makes a dataset of the workspace of each. One that fails stops no other. */
export async function importPickedFiles(workspaceId: string): Promise<PickedImports> {
  const paths = await desktop.pickFiles({
    title: 'Import data',
    filters: [{ name: 'Data files', extensions: Object.keys(SOURCE_OF_ENDING) }],
    multiple: true,
  });
  const outcome: PickedImports = { canceled: paths.length === 0, imported: [], failures: [] };
  for (const pickedPath of paths) {
    const { name, base, ext } = parse(pickedPath);
    try {
      const source = SOURCE_OF_ENDING[ext.slice(1).toLowerCase()]?.(pickedPath);
      if (!source) throw new Error('This is no data file. Pick a CSV, JSON or Excel file.');
      const { rowCount } = await datasetService.importDataset({ workspaceId, pickedPath }, { name, source });
      outcome.imported.push({ name, rowCount });
    } catch (error) {
      outcome.failures.push({ name: base, reason: error instanceof Error ? error.message : String(error) });
    }
  }
  return outcome;
}
