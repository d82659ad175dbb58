import { createHash } from 'node:crypto';

export interface InferredField {
  name: string;
  type?: string;
}

export interface InferredSchema {
  fields: InferredField[];
  descriptionHash: string;
}

export type InferredOutput =
  | { confidence: 'inferred'; source: 'examples' | 'return_hint' | 'description'; schema: InferredSchema }
  | { confidence: 'unknown'; source: 'none'; schema: null };

/** In characters. Descriptions come from outside, and a longer one would hold everything else up. */
const LONGEST_READ = 20_000;

/** The first group is what stands in the block. */
const FENCE_REGEX = /```\w{0,15}([\s\S]*?)```/g;
/** "Returns: id, title, url". The first group is the list. */
const RETURN_LINE_REGEX =
  /(?:^|[.!?] )[*#\t ]{0,9}(?:returns?|outputs?|response)(?: fields)?[* ]{0,3}:[* \t]{0,9}([^\s.][^\n.]*)/im;
/** A line like "Returned fields:" that stands above a list. */
const HEADER_REGEX =
  /^[*#\t ]{0,9}(?:returns?|returned|outputs?|response|results?)(?: (?:fields?|schema|format|object|properties|structure))?[*:\t ]{0,9}$/im;
/** The first group is the name of the field, the second its type. */
const BULLET_REGEX =
  /^\s{0,20}[-*•] {1,4}[`*]{0,3}([A-Za-z_$][\w$-]*)[`*]{0,3} {0,4}(?:$|[(:–-] {0,4}(?:(strings?|text|numbers?|integers?|int|float|booleans?|bool|arrays?|lists?|objects?|null|dates?|datetime|timestamp|urls?)\b)?)/i;

const LONGEST_ITEM = 30;

/** What the description of a tool says about the fields of its output. */
export function extractInferredSchema(_toolName: string, description: string | undefined): InferredOutput {
  const text = (description ?? '').trim();
  const infer = (source: 'examples' | 'return_hint' | 'description', fields: InferredField[]) =>
    fields.length > 0 &&
    ({
      confidence: 'inferred',
      source,
      schema: { fields, descriptionHash: descriptionHashFor(text) },
    } as const);
  const read = text.slice(0, LONGEST_READ);
  return (
    infer('examples', fieldsOfExample(read)) ||
    infer('return_hint', fieldsOfReturnLine(read)) ||
    infer('description', fieldsOfList(read)) || { confidence: 'unknown', source: 'none', schema: null }
  );
}

/** Tells whether a tool's description changed: the start of the SHA-1 of the trimmed text. */
export const descriptionHashFor = (description: string | undefined): string =>
  createHash('sha1')
    .update((description ?? '').trim())
    .digest('hex')
    .slice(0, 16);

/** An identifier, and not a word with which a sentence goes on. */
const isLikelyFieldName = (name: string): boolean =>
  /^[A-Za-z_$][\w$-]*$/.test(name) &&
  !/^(?:an?|the|and|or|none|nothing|null|void|true|false|json|strings?|numbers?|booleans?|arrays?|lists?|objects?)$/i.test(
    name,
  );

function fieldsOfExample(text: string): InferredField[] {
  for (const [, body = ''] of text.matchAll(FENCE_REGEX)) {
    const fields = Object.entries(parseRecord(body)).filter(([name]) => isLikelyFieldName(name));
    if (fields.length > 0) return fields.map(([name, value]) => ({ name, type: inferTypeFromValue(value) }));
  }
  return [];
}

function parseRecord(text: string): Record<string, unknown> {
  if (!text.trimStart().startsWith('{')) return {};
  try {
    return JSON.parse(text) as Record<string, unknown>;
  } catch {
    return {};
  }
}

function inferTypeFromValue(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}

function fieldsOfReturnLine(text: string): InferredField[] {
  const list = RETURN_LINE_REGEX.exec(text)?.[1] ?? '';
  return list.split(/[,;]/).flatMap((item) => {
    const [name = '', type = ''] = item.split(':').map((part) => part.trim());
    if (name.length > LONGEST_ITEM || !isLikelyFieldName(name)) return [];
    return { name, ...(type && type.length <= LONGEST_ITEM && { type }) };
  });
}

function fieldsOfList(text: string): InferredField[] {
  const header = HEADER_REGEX.exec(text);
  if (!header) return [];
  const fields: InferredField[] = [];
  for (const line of text.slice(header.index + header[0].length).split('\n')) {
    const [bullet, name = '', type] = BULLET_REGEX.exec(line) ?? [];
    if (bullet === undefined && fields.length > 0) break;
    if (isLikelyFieldName(name)) fields.push({ name, ...(type && { type }) });
  }
  return fields;
}
