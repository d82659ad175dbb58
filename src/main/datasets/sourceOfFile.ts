import { extname } from 'node:path';
import type { ImportSource } from '#shared/schemas/dataset.ts';

const SOURCE_OF_ENDING: Record<string, (path: string) => ImportSource> = {
  csv: (path) => ({ kind: 'csv', path }),
  tsv: (path) => ({ kind: 'csv', path, delimiter: '\t' }),
  json: (path) => ({ kind: 'json', path }),
  jsonl: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  ndjson: (path) => ({ kind: 'json', path, format: 'ndjson' }),
  xlsx: (path) => ({ kind: 'xlsx', path }),
};

export const DATA_FILE_ENDINGS = Object.keys(SOURCE_OF_ENDING);

export function sourceOfFile(path: string): ImportSource {
  const source = SOURCE_OF_ENDING[extname(path).slice(1).toLowerCase()]?.(path);
  if (!source) throw new Error('This is no data file. Pick a CSV, JSON or Excel file.');
  return source;
}
