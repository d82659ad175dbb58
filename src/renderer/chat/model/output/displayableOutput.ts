import { isRecord } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { extractSearchHits, hitsToTableRows } from './searchHits.ts';
import { isMcpTextBlock, parseJson, unwrapToolOutput } from './unwrapToolOutput.ts';

export type TableRow = Record<string, unknown>;

type DisplayableOutput =
  | { kind: 'table'; rows: TableRow[]; title?: string }
  | { kind: 'key-value'; entries: { key: string; value: unknown }[] }
  | { kind: 'prose'; text: string };

const MAX_KEYS = 20;
const TESTED_ROWS = 5;

/** Records that share at least half of the first one's members: they read well as a table. */
function isLikeRows(value: unknown): value is TableRow[] {
  if (!Array.isArray(value)) return false;
  const [first, ...next] = value as unknown[];
  const keys = isRecord(first) ? Object.keys(first) : [];
  return (
    keys.length > 0 &&
    next
      .slice(0, TESTED_ROWS - 1)
      .every(
        (row) => isRecord(row) && keys.filter((key) => Object.hasOwn(row, key)).length >= keys.length / 2,
      )
  );
}

/** A payload that is still a list of content blocks, as the JSON of the first one. */
const firstBlock = (value: unknown): string | undefined => {
  const first: unknown = Array.isArray(value) ? value[0] : undefined;
  return isMcpTextBlock(first) ? first.text : undefined;
};

export function extractTabularData(result: unknown): TableRow[] | null {
  if (!result) return null;
  const output = unwrapToolOutput(result);
  const text = firstBlock(output);
  const rows = text === undefined ? output : parseJson(text);
  return isLikeRows(rows) ? rows : null;
}

/** The result as a table or a list of its members; null when it has no such shape. */
export function extractStructuredResult(
  result: unknown,
): Exclude<DisplayableOutput, { kind: 'prose' }> | null {
  if (!result) return null;
  const rows = extractTabularData(result);
  if (rows) return { kind: 'table', rows };
  const hits = extractSearchHits(result);
  if (hits) return { kind: 'table', rows: hits as TableRow[], title: 'Results' };

  const output = unwrapToolOutput(result);
  const text = firstBlock(output);
  const value = text === undefined ? output : (parseJson(text) ?? output);
  if (!isRecord(value)) return null;
  const entries = Object.entries(value);
  for (const [key, member] of entries) {
    if (isLikeRows(member)) return { kind: 'table', rows: member, title: readableName(key) };
  }
  if (entries.length === 0 || entries.length > MAX_KEYS || isMcpTextBlock(value)) return null;
  return { kind: 'key-value', entries: entries.map(([key, member]) => ({ key, value: member })) };
}

/** A list of files as an owner reads it. The file server marks each of its lines. */
export const withoutFileMarks = (text: string): string =>
  text.replace(/^\[FILE\] /gm, '').replace(/^\[DIR\] (.*?) *$/gm, '$1 (folder)');

/** The result as words; null when it is data. A JSON text that was cut off is words as well. */
function extractProseText(result: unknown): string | null {
  const output = unwrapToolOutput(result);
  const text = typeof output === 'string' ? output.trim() : '';
  if (text === '' || extractSearchHits(text)) return null;
  return /^[[{]/.test(text) && parseJson(text) !== undefined ? null : withoutFileMarks(text);
}

/** How a tool's result is best shown; null when only its raw form is left. */
export function resolveDisplayableOutput(result: unknown): DisplayableOutput | null {
  if (result === null || result === undefined) return null;
  const hits = extractSearchHits(result);
  if (hits) return { kind: 'table', rows: hitsToTableRows(hits), title: 'Results' };
  const structured = extractStructuredResult(result);
  if (structured) return structured;
  const text = extractProseText(result);
  return text === null ? null : { kind: 'prose', text };
}
