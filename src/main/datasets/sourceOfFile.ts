/*
 * Picks how a data file will be read from the ending of its path alone, without opening the file.
 */
import { extname } from 'node:path';
import { DATA_FILE_ENDINGS } from '#shared/documents/importFormats.ts';
import type { ImportSource } from '#shared/schemas/dataset.ts';

type DataFileEnding = (typeof DATA_FILE_ENDINGS)[number];

const SOURCE_OF_ENDING: Record<DataFileEnding, (path: string) => ImportSource> = {
  csv: (path) => ({ kind: 'csv', path }),
  tsv: (path) => ({ kind: 'csv', path, delimiter: '\t' }),
  json: (path) => ({ kind: 'json', path }),
  jsonl: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  ndjson: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  xlsx: (path) => ({ kind: 'xlsx', path }),
};

export function sourceOfFile(path: string): ImportSource {
  // The ending is compared in lower case and only the last one counts: `Rows.CSV` is read as csv,
  // while `rows.csv.gz` is refused.
  const ending = DATA_FILE_ENDINGS.find((known) => extname(path).toLowerCase() === `.${known}`);
  if (!ending) throw new Error('This is no data file. Pick a CSV, JSON or Excel file.');
  return SOURCE_OF_ENDING[ending](path);
}
