import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { runFileJob } from './runFileJob.ts';

/**
 * The rows of one sheet as the JSON of a list of records: parsing it would hold up the application.
 * A name wins over the index. A file that cannot be read fails with an `UnreadableFileError`.
 */
export async function readXlsxRows(
  filePath: string,
  sheetIndex: number,
  sheetName?: string,
): Promise<string> {
  const json = await runFileJob({ filePath, sheet: sheetName || sheetIndex }, z.string().nullable());
  if (json === null)
    throw new ServiceError('NOT_FOUND', `Worksheet not found: ${sheetName || `index ${sheetIndex}`}`);
  return json;
}
