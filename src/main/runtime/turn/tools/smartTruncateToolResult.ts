import { isRecord } from '#shared/isRecord.ts';
import { MAX_TOOL_RESULT_CHARS, MAX_TOOL_RESULT_CHARS_FULL } from '../../limits.ts';

const SENTINEL_CHARS = 60;
const OVERHEAD_CHARS = 20;

const cutText = (text: string, limit: number): string =>
  `${text.slice(0, limit)}... [truncated, original was ${text.length} chars]`;

/** A tool's result as long as the model may read it; a list ends between two elements. */
export function smartTruncateToolResult(text: string, { preserveFull = false } = {}): string {
  const limit = preserveFull ? MAX_TOOL_RESULT_CHARS_FULL : MAX_TOOL_RESULT_CHARS;
  if (text.length <= limit) return text;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return cutText(text, limit);
  }
  if (Array.isArray(value)) return truncateJsonArray(value, limit);
  return (isRecord(value) && truncateLongestList(value, limit)) || cutToFit(JSON.stringify(value), limit);
}

const cutToFit = (json: string, limit: number): string =>
  json.length <= limit ? json : cutText(json, limit);

export function truncateJsonArray(list: readonly unknown[], limit: number): string {
  const count = longestPrefix(list, limit - SENTINEL_CHARS);
  if (count > 0 && count < list.length) {
    return JSON.stringify([...list.slice(0, count), { _truncated: true, _totalItems: list.length }]);
  }
  return cutToFit(JSON.stringify(list), count === 0 ? limit : Infinity);
}

function truncateLongestList(record: Record<string, unknown>, limit: number): string | undefined {
  let longest: [string, unknown[]] | undefined;
  for (const [key, field] of Object.entries(record)) {
    if (Array.isArray(field) && field.length > (longest?.[1].length ?? 0)) longest = [key, field];
  }
  if (!longest) return undefined;
  const [key, list] = longest;
  const { [key]: _, ...others } = record;
  const overhead = JSON.stringify(others).length + JSON.stringify(key).length + OVERHEAD_CHARS;
  const count = longestPrefix(list, limit - overhead);
  if (count === 0 || count === list.length) return undefined;
  return JSON.stringify({
    ...record,
    [key]: list.slice(0, count),
    _truncated: true,
    _totalItems: list.length,
  });
}

/** How many of the first elements fit as a JSON list. Each is written once. */
function longestPrefix(list: readonly unknown[], budget: number): number {
  let length = 2;
  for (const [index, element] of list.entries()) {
    length += (JSON.stringify(element) ?? 'null').length + (index > 0 ? 1 : 0);
    if (length > budget) return index;
  }
  return list.length;
}
