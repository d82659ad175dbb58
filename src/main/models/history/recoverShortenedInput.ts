import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

/** What the writer of a trace puts after an input that it shortened. */
const TRUNCATION_MARKER = /\.\.\. \[truncated, \d+ chars total\]$/;

export function withoutTruncationMarker(text: string): string {
  return text.trimEnd().replace(TRUNCATION_MARKER, '');
}

/** A tool's stored input as an object, with what is left of it when it was shortened. */
export function normalizeToolUseInput(input: unknown): Record<string, unknown> {
  if (isRecord(input)) return input;
  if (typeof input !== 'string' || !input.trimStart().startsWith('{')) return {};
  try {
    const parsed: unknown = JSON.parse(input);
    return isRecord(parsed) ? parsed : {};
  } catch {
    return recoverShortenedInput(withoutTruncationMarker(input).trim());
  }
}

/** The index just after the JSON value at `start`; -1 when its end cannot be told. */
export function jsonValueEnd(text: string, start: number): number {
  const first = text.charAt(start);
  if (first === '"') return stringEnd(text, start);
  if (first !== '{' && first !== '[') {
    const offset = text.slice(start).search(/[,}\]]/);
    return offset === -1 ? -1 : start + offset;
  }
  let depth = 0;
  for (let position = start; position < text.length; position++) {
    const character = text.charAt(position);
    if (character === '"') {
      position = stringEnd(text, position) - 1;
      if (position < 0) return -1;
    } else if (character === '{' || character === '[') depth++;
    else if ((character === '}' || character === ']') && --depth === 0) return position + 1;
  }
  return -1;
}

function stringEnd(text: string, start: number): number {
  for (let position = start + 1; position < text.length; position++) {
    const character = text.charAt(position);
    if (character === '\\') position++;
    else if (character === '"') return position + 1;
  }
  return -1;
}

/** The fields that survived, from the beginning of a JSON object whose end was cut off. */
export function recoverShortenedInput(text: string): Record<string, unknown> {
  const fields: [string, unknown][] = [];
  const skip = (from: number) => from + (/^[\s,]*/.exec(text.slice(from))?.[0].length ?? 0);
  let cutField: string | undefined;

  for (let position = skip(1); text.charAt(position) === '"'; position = skip(position)) {
    const nameEnd = jsonValueEnd(text, position);
    if (nameEnd === -1) break;
    const name = parseJson(text.slice(position, nameEnd));
    if (typeof name !== 'string') break;
    const colon = skip(nameEnd);
    const valueStart = skip(colon + 1);
    const valueEnd = text.charAt(colon) === ':' ? jsonValueEnd(text, valueStart) : -1;
    const value = valueEnd === -1 ? undefined : parseJson(text.slice(valueStart, valueEnd));
    if (value === undefined) {
      cutField = name;
      break;
    }
    fields.push([name, value]);
    position = valueEnd;
  }

  const missing = cutField === undefined ? 'later fields are' : `"${cutField}" and any later fields are`;
  const note = `Shortened for history: ${missing} not shown. The original call had them.`;
  return Object.fromEntries([...fields, ['_historyNote', note]]);
}
