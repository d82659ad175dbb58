/** A model's reply is read leniently: what was complete before it broke off is kept. */
import { modelJsonText } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

const ROWS_BEGIN = /["']rows["']\s*:\s*\[/;
const ALIAS = /["'](r\d{1,2})["']/;

export interface ReadReply {
  value: unknown;
  /** The aliases of rows that could not be read. */
  broken: string[];
  cutOff: boolean;
}

/** The only name of a mail that a model sees. */
export const aliasAt = (index: number): string => `r${index + 1}`;

/** The index just past the object that begins at `from`, or -1 when the text ends first. */
export function objectEnd(text: string, from: number): number {
  let depth = 0;
  let isInString = false;
  for (let at = from; at < text.length; at++) {
    const character = text[at];
    if (character === '"') isInString = !isInString;
    else if (isInString) at += character === '\\' ? 1 : 0;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return at + 1;
  }
  return -1;
}

function rescueRows(text: string, from: number): ReadReply {
  const rows: unknown[] = [];
  const broken: string[] = [];
  let at = from;
  for (;;) {
    while (/[\s,]/.test(text.charAt(at))) at++;
    const end = text[at] === '{' ? objectEnd(text, at) : -1;
    if (end === -1) return { value: { rows }, broken, cutOff: text[at] !== ']' };
    const source = text.slice(at, end);
    const row = parseJson(source);
    if (row) rows.push(row);
    else broken.push(...(ALIAS.exec(source)?.slice(1) ?? []));
    at = end;
  }
}

export function readInboxTriageReply(reply: string): ReadReply {
  // A reply that was cut off has only the opening of its fence.
  const text = modelJsonText(reply)
    .trim()
    .replace(/^```(?:json)?\s*/i, '');
  const value = parseJson(text);
  if (value !== undefined) return { value, broken: [], cutOff: false };
  const begin = ROWS_BEGIN.exec(text) ?? /^\[/.exec(text);
  return begin ? rescueRows(text, begin.index + begin[0].length) : { value: null, broken: [], cutOff: false };
}

/** For each alias the first row that names it. */
export function rowsByAlias(reply: string): Map<string, Record<string, unknown>> {
  const { value } = readInboxTriageReply(reply);
  const rows = isRecord(value) && Array.isArray(value.rows) ? value.rows.filter(isRecord) : [];
  return new Map(
    rows.toReversed().flatMap((row) => (typeof row.alias === 'string' ? [[row.alias, row]] : [])),
  );
}
