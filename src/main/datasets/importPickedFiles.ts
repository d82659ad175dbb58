import { parse } from 'node:path';
import { desktop } from '#main/contracts/desktop.ts';
import { DATA_FILE_ENDINGS } from '#shared/documents/importFormats.ts';
import { datasetService } from './datasetService.ts';
import { sourceOfFile } from './sourceOfFile.ts';

export interface PickedImports {
  canceled: boolean;
  imported: { name: string; rowCount: number }[];
  failures: { name: string; reason: string }[];
}

/**
 * Lets the owner pick data files, and makes a dataset of the workspace of each, in the place of an earlier one of its
 * name. One that fails stops no other.
 */
export async function importPickedFiles(workspaceId: string): Promise<PickedImports> {
  const paths = await desktop.pickFiles({
    title: 'Import data',
    filters: [{ name: 'Data files', extensions: [...DATA_FILE_ENDINGS] }],
    multiple: true,
  });
  const outcome: PickedImports = { canceled: paths.length === 0, imported: [], failures: [] };
  for (const pickedPath of paths) {
    const { name, base } = parse(pickedPath);
    try {
      const { rowCount } = await datasetService.importDataset(
        { workspaceId, pickedPath },
        // The documents that show figures from the list of this name are to show those of the new one.
        { name, source: sourceOfFile(pickedPath), mode: 'replace', keepsColumns: true },
      );
      outcome.imported.push({ name, rowCount });
    } catch (error) {
      outcome.failures.push({ name: base, reason: error instanceof Error ? error.message : String(error) });
    }
  }
  return outcome;
}
