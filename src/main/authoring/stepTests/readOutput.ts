/*
 * Finds hits, records, text and signs of failure in outputs of differing shapes by trying known
 * field names in a fixed order. extractHits and extractRecords share recordsUnder, and
 * summarizeOutput tries both before it falls back to the raw text or JSON. normalizeToolOutput
 * combines the readable text with the error that detectErrorEnvelope finds. The functions read the
 * output and do not change it.
 */
import { isEmptyValue } from '#shared/isEmptyValue.ts';
import { isRecord } from '#shared/isRecord.ts';
import { RECORD_ARRAY_FIELD_CANDIDATES as RECORD_LIST_FIELDS } from './outputs.ts';

// What can be read from a tool's output, whatever its shape.

const BODY_FIELDS = ['content', 'text', 'body', 'markdown', 'html', 'result', 'summary'];
const RECORD_TEXT_FIELDS = ['title', 'name', 'description', 'summary', 'subject', 'body'];

/**
 * Blank text becomes undefined, so that `??` moves on to the next candidate. Other text comes back
 * untrimmed.
 */
export const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' ? value : undefined;

/** The first field that is there decides, also when it holds no list. */
function recordsUnder(output: unknown, fields: readonly string[]): Record<string, unknown>[] | undefined {
  if (!isRecord(output)) return undefined;
  // A null `hits` is passed over in favour of `results`, but a text in `hits` ends the search with
  // undefined.
  const list = fields.map((field) => output[field]).find((value) => value !== undefined && value !== null);
  return Array.isArray(list) ? list.filter(isRecord) : undefined;
}

export const extractHits = (output: unknown) =>
  recordsUnder(output, ['hits', 'results'])?.map((hit) => ({
    title: textOf(hit.title),
    url: textOf(hit.url),
    snippet: textOf(hit.snippet) ?? textOf(hit.content),
  }));

export function extractRecords(output: unknown) {
  const records = recordsUnder(output, ['records', 'opportunities', 'items', 'data', 'results']);
  // Records { title: 'Big Deal' } and { name: 'Tea' } give 'big deal tea', so searches in textBlob
  // need lower case.
  const texts = records?.flatMap((record) =>
    RECORD_TEXT_FIELDS.flatMap((name) => textOf(record[name]) ?? []),
  );
  return records && { records, textBlob: (texts ?? []).join(' ').toLowerCase() };
}

export function summarizeOutput(output: unknown): string {
  if (output === undefined || output === null) return 'no output';
  // Hits come first, so { results: [...] } is reported as hits although extractRecords knows that
  // field too.
  const hits = extractHits(output);
  if (hits) {
    const [first] = hits;
    const name = (first?.title ?? first?.url ?? '(untitled)').slice(0, 80);
    return first ? `returned ${hits.length} hit(s); first: "${name}"` : 'returned 0 hits';
  }
  const extract = extractRecords(output);
  if (extract) return `returned ${extract.records.length} record(s)`;
  if (typeof output === 'string') return output.slice(0, 120);
  try {
    // JSON.stringify gives undefined for a function, and slice then throws. The catch covers that
    // as well as cycles and BigInts.
    return JSON.stringify(output).slice(0, 160);
  } catch {
    return 'unserialisable output';
  }
}

function serializeRecordList(output: unknown): string {
  if (!isRecord(output)) return '';
  // Unlike recordsUnder, this passes over empty lists and other values until it finds a list with
  // members.
  const list = RECORD_LIST_FIELDS.map((field) => output[field]).find(
    (value) => Array.isArray(value) && value.length > 0,
  );
  return list ? JSON.stringify(list) : '';
}

function extractMcpText(output: unknown): string {
  const blocks = isRecord(output) ? output.content : output;
  if (!Array.isArray(blocks)) return serializeRecordList(output);
  return blocks.flatMap((block) => textOf(isRecord(block) ? block.text : block) ?? []).join('\n');
}

function extractOutputText(output: unknown): string {
  if (typeof output === 'string') return output;
  const body = isRecord(output) ? BODY_FIELDS.map((field) => textOf(output[field])).find(Boolean) : '';
  // Blocks and record lists win over a body field: { summary: 'One found', items: [{ id: 1 }] }
  // gives '[{"id":1}]', not the summary.
  return extractMcpText(output) || body || '';
}

export const saysItFailed = (output: Record<string, unknown>): boolean =>
  output.ok === false || output.success === false;

function detectErrorEnvelope(output: unknown): string | undefined {
  if (!isRecord(output)) return undefined;
  // A status that is text is ignored in favour of a numeric statusCode, so 'error' with 503 gives
  // 'status 503'. A text in `error` still wins over both.
  const status = [output.status, output.statusCode].find((value) => typeof value === 'number') ?? 0;
  if (textOf(output.error)) return textOf(output.error);
  if (status >= 400) return `status ${status}`;
  return saysItFailed(output) ? (textOf(output.message) ?? 'tool reported failure') : undefined;
}

/**
 * An output with isError set can be an error without any errorText. An empty record has no
 * content, because every() holds for an empty list.
 */
export function normalizeToolOutput(output: unknown) {
  const errorText = detectErrorEnvelope(output);
  return {
    text: extractOutputText(output),
    errorText,
    isError: errorText !== undefined || (isRecord(output) && output.isError === true),
    hasContent: !(isRecord(output) ? Object.values(output) : [output]).every(isEmptyValue),
  };
}
