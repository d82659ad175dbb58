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

/** Lets the owner pick data files, and imports them. */
export async function importPickedFiles(workspaceId: string): Promise<PickedImports> {
  const paths = await desktop.pickFiles({
    title: 'Import data',
    filters: [{ name: 'Data files', extensions: [...DATA_FILE_ENDINGS] }],
    multiple: true,
  });
  return { ...(await importDataFiles(workspaceId, paths)), canceled: paths.length === 0 };
}

/**
 * Makes a dataset of the workspace of each file that the owner has picked or dropped, in the place of an earlier one of
 * its name. One that fails stops no other.
 */
export async function importDataFiles(
  workspaceId: string,
  paths: readonly string[],
): Promise<Omit<PickedImports, 'canceled'>> {
  const outcome: Omit<PickedImports, 'canceled'> = { imported: [], failures: [] };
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
