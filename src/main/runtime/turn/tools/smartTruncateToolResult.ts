import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { MAX_TOOL_RESULT_CHARS, MAX_TOOL_RESULT_CHARS_FULL } from '../../limits.ts';

/** Says in a sentence how to read what is left out; undefined where it can't be read. `shown`: elements of a list. */
export type ReadOn = (rest: string, shown?: number) => string | undefined;

const SENTINEL_CHARS = 60;
const SENTENCE_CHARS = 200;
/** Shorter ones are no gain, with what is then told beside them. */
const MIN_TEXT_CHARS = 1000;
/** A text ends with a paragraph or a line, unless that would cost it more than this share. */
const MAX_LINE_SHARE = 0.2;

/** A tool's result as long as the model may read it. Lists end between two elements, texts with a line. */
export function smartTruncateToolResult(
  text: string,
  { preserveFull = false, readOn }: { preserveFull?: boolean; readOn?: ReadOn | undefined } = {},
): string {
  const limit = preserveFull ? MAX_TOOL_RESULT_CHARS_FULL : MAX_TOOL_RESULT_CHARS;
  if (text.length <= limit) return text;
  const value = parseJson(text);
  return Array.isArray(value) || isRecord(value)
    ? cutStructure(value, limit, readOn)
    : cutText(text, limit, readOn);
}

export const truncateJsonArray = (list: readonly unknown[], limit: number): string =>
  cutStructure([...list], limit);

function cutText(text: string, limit: number, readOn?: ReadOn): string {
  const earliest = limit * (1 - MAX_LINE_SHARE);
  const lineEnds = ['\n\n', '\n'].map((end) => text.lastIndexOf(end, limit));
  const end = lineEnds.find((at) => at > earliest) ?? limit;
  const how = readOn?.(text.slice(end).trim());
  const head = `${text.slice(0, end).toWellFormed()}${end < limit ? '\n' : ''}`;
  return `${head}... [truncated, original was ${text.length} chars]${how ? ` ${how}` : ''}`;
}

/** Shortens the longest parts of an object or a list, however deep they stand, and keeps all others. */
function cutStructure(whole: unknown[] | Record<string, unknown>, limit: number, readOn?: ReadOn): string {
  const json = JSON.stringify(whole);
  if (json.length <= limit) return json;
  const budget = limit - SENTINEL_CHARS - (readOn ? SENTENCE_CHARS : 0);
  const told: { _truncated: true; _totalItems?: number; _rest?: string } = { _truncated: true };

  /** The same value where nothing in it can be shortened. */
  function shorten(value: unknown, excess: number, name = ''): unknown {
    if (typeof value === 'string' && value.length > MIN_TEXT_CHARS) {
      const room = lengthOf(value) - excess - SENTINEL_CHARS - SENTENCE_CHARS;
      return cutText(value, Math.max(charsWithin(value, room), MIN_TEXT_CHARS / 2), readOn);
    }
    if (Array.isArray(value) && value.length > 1) {
      const shown = Math.max(longestPrefix(value, lengthOf(value) - excess), 1);
      const rest = value.slice(shown).map((element) => JSON.stringify(element));
      const how = readOn?.(rest.join('\n'), shown);
      told._totalItems ??= value.length;
      if (how) {
        const count = `${name && `${name}: `}the first ${shown} of ${value.length}. ${how}`;
        told._rest = told._rest ? `${told._rest} ${count}` : count;
      }
      return value.slice(0, shown);
    }
    if (typeof value !== 'object' || value === null) return value;
    const parts = Object.entries(value).map(([key, part]) => ({ key, part, length: lengthOf(part) }));
    const [longest] = parts.toSorted((a, b) => b.length - a.length);
    const shorter = longest && shorten(longest.part, excess, Array.isArray(value) ? name : longest.key);
    if (!longest || shorter === longest.part) return value;
    return Array.isArray(value) ? [shorter] : { ...value, [longest.key]: shorter };
  }

  let value: unknown = whole;
  for (let before: unknown; value !== before && lengthOf(value) > budget;) {
    before = value;
    value = shorten(value, lengthOf(value) - budget);
  }
  if (told._totalItems !== undefined) {
    value = Array.isArray(value) ? [...(value as unknown[]), told] : { ...(value as object), ...told };
  }
  const text = JSON.stringify(value);
  return text.length <= limit ? text : cutText(json, limit, readOn);
}

const lengthOf = (value: unknown): number => JSON.stringify(value)?.length ?? 0;

/** How many of the first elements fit as a JSON list. Each is written once. */
function longestPrefix(list: readonly unknown[], budget: number): number {
  let length = 2;
  for (const [index, element] of list.entries()) {
    length += (JSON.stringify(element) ?? 'null').length + (index > 0 ? 1 : 0);
    if (length > budget) return index;
  }
  return list.length;
}

/** How many characters of a text fit as JSON, which writes some of them longer. */
function charsWithin(text: string, budget: number): number {
  let chars = text.length;
  for (let length = lengthOf(text); length > budget && chars > 0;) {
    chars = Math.min(Math.floor((chars * budget) / length), chars - 1);
    length = lengthOf(text.slice(0, Math.max(chars, 0)));
  }
  return Math.max(chars, 0);
}
