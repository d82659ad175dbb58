/*
 * Reduces stored values to something small enough to show: a short text, a structured preview or a
 * capped payload. The preview looks for a list first, then for plain fields, and names list
 * entries by their most telling texts. Values that JSON cannot express get a placeholder or null
 * instead of an error.
 */
import { isRecord } from '#shared/isRecord.ts';

// Bounded views of stored values, which may be of any size and form.

const REHEARSAL_PREVIEW_CAP = 600;
const PREVIEW_VALUE_CAP = 120;
const REHEARSAL_DETAILS_JSON_CAP = 100_000;
const HEAD_CHARS = 80_000;
const SHOWN_ITEMS = 3;
const SHOWN_FIELDS = 5;
const PREVIEW_IDENTIFYING_KEYS = ['title', 'subject', 'name', 'label', 'from', 'summary', 'url', 'key', 'id'];
const LIST_KEYS = ['records', 'results', 'items', 'data', 'messages', 'emails'];
const UNSHOWN_KEYS = new Set(['_truncated', 'mocked', 'bytes', 'preview', 'note']);

export type OutputPreview =
  | { kind: 'none' }
  | { kind: 'array'; items: { label: string; detail?: string }[]; totalCount: number }
  | { kind: 'object'; fields: { key: string; value: string }[] }
  | { kind: 'scalar'; scalar: string };

/**
 * Undefined stands for two cases: a value without a JSON form, such as a function, and one on
 * which `stringify` throws, such as a cycle or a bigint.
 */
function jsonOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

const asText = (value: unknown) => (typeof value === 'string' ? value : jsonOf(value));
const cut = (text: string) => text.slice(0, PREVIEW_VALUE_CAP);
const shorten = (text: string, cap: number) => (text.length > cap ? `${text.slice(0, cap)}…` : text);

export function snippet(value: unknown): string | null {
  const text = value == null ? undefined : asText(value);
  return text === undefined ? null : shorten(text, REHEARSAL_PREVIEW_CAP);
}

export function buildOutputPreview(value: unknown): OutputPreview {
  if (value == null) return { kind: 'none' };
  if (Array.isArray(value)) {
    // Nulls are dropped after the slice, so fewer than three items may remain even if more entries
    // follow.
    const items = value
      .slice(0, SHOWN_ITEMS)
      .flatMap((entry: unknown) => (entry == null ? [] : itemOf(entry)));
    return { kind: 'array', items, totalCount: value.length };
  }
  if (!isRecord(value)) return { kind: 'scalar', scalar: cut(asText(value) ?? '') };
  if ('_truncated' in value && value.preview != null) return buildOutputPreview(value.preview);
  // The order of the keys decides between several lists, and a list that yields no items does not
  // win.
  for (const key of LIST_KEYS) {
    const list = Array.isArray(value[key]) ? buildOutputPreview(value[key]) : undefined;
    if (list?.kind === 'array' && list.items.length > 0) return list;
  }
  const fields = Object.entries(value)
    .filter(([key]) => !UNSHOWN_KEYS.has(key))
    .slice(0, SHOWN_FIELDS)
    .map(([key, member]) => ({ key, value: shorten(asText(member) ?? '[?]', PREVIEW_VALUE_CAP) }));
  return fields.length > 0 ? { kind: 'object', fields } : { kind: 'none' };
}

function itemOf(entry: unknown): { label: string; detail?: string } {
  const names = PREVIEW_IDENTIFYING_KEYS.flatMap((key) => {
    const name = isRecord(entry) ? entry[key] : undefined;
    return typeof name === 'string' && name ? cut(name) : [];
  });
  // The set removes equal names, so the detail differs from the label. An entry without any name
  // is labelled with its own text.
  const [label = cut(asText(entry) ?? '[item]'), detail] = new Set(names);
  return { label, ...(detail && { detail }) };
}

export function capJsonPayload(label: 'inputs' | 'outputs', value: unknown): unknown {
  const json = jsonOf(value);
  if (json === undefined) return { _error: 'unserializable', label };
  // A payload within the cap is returned as it is; a longer one becomes a record with the first
  // 80,000 characters of its JSON.
  if (json.length <= REHEARSAL_DETAILS_JSON_CAP) return value;
  const head = `${json.slice(0, HEAD_CHARS)}\n… [truncated — open run trace or export for full payload]`;
  return { _truncated: true, label, approximateChars: json.length, head };
}
