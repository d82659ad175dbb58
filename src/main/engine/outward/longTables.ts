import { basename, extname } from 'node:path';
import { datasetService, datasetSummary, sourceOfFile } from '#main/datasets/index.ts';
import { isTableFile } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { DispatchOptions } from './connectionCall.ts';

const log = createLogger('connection-dispatch');

/** In characters. A shorter one is read whole. */
const LONG = 12_000;
const LINES_SHOWN = 50;
const MOST_SHEETS = 10;

/**
 * A table in the owner's folder that is too long to read becomes datasets, one for each sheet: nobody adds up a part and
 * takes it for the whole. Undefined for whatever is read as it stands.
 */
export async function tellLongTable(
  file: string,
  { text, sheets }: { text: string; sheets: readonly string[] },
  { workspaceId, runId, sessionId, signal, incognito }: DispatchOptions,
): Promise<string | undefined> {
  if (incognito || text.length <= LONG || !isTableFile(file)) return undefined;
  const name = basename(file, extname(file));
  const context = { workspaceId, runId, sessionId, signal, pickedPath: file };
  const summaries: string[] = [];
  try {
    for (const sheetName of sheets.length > 0 ? sheets.slice(0, MOST_SHEETS) : [undefined]) {
      const { datasetId } = await datasetService.importDataset(context, {
        name: sheets.length > 1 ? `${name}/${sheetName}` : name,
        source: { ...sourceOfFile(file), ...(sheetName && { sheetName }) },
        mode: 'replace',
      });
      const dataset = datasetService.getMetadata(datasetId);
      if (dataset) summaries.push(datasetSummary(dataset));
    }
  } catch (err) {
    signal?.throwIfAborted();
    log.warn({ err, file }, 'A long table could not be made a dataset');
    return undefined;
  }
  const lines = text.split('\n');
  const left = lines.length - LINES_SHOWN;
  return `This table is too long to read. Count, sum and filter it with query_dataset, which has all of it:
${summaries.join('\n')}

Its first lines, of ${lines.length}${left > 0 ? ' ("head" and "tail" show others)' : ''}:
${lines.slice(0, LINES_SHOWN).join('\n')}`;
}
