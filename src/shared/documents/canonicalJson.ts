import { isRecord } from '../isRecord.ts';

/** What the block editor writes out and other writers leave away. */
const BLOCK_DEFAULTS = new Map<string, unknown>([
  ['textColor', 'default'],
  ['backgroundColor', 'default'],
  ['textAlignment', 'left'],
  ['isToggleable', false],
  ['checked', false],
  ['colspan', 1],
  ['rowspan', 1],
  ['showPreview', true],
  ['caption', ''],
]);

/** In a spreadsheet, "checked" is a column like any other. */
const NO_DEFAULTS = new Map<string, unknown>();

/** The same text for every spelling of the same value, so that two writers' texts can be compared. */
export const canonicalJson = (value: unknown, kind: 'blocks' | 'other'): string =>
  JSON.stringify(canonicalize(value, kind === 'blocks' ? BLOCK_DEFAULTS : NO_DEFAULTS));

function canonicalize(value: unknown, defaults: Map<string, unknown>): unknown {
  if (Array.isArray(value)) return value.map((item) => canonicalize(item, defaults));
  if (!isRecord(value)) return value;
  const canonical: Record<string, unknown> = {};
  for (const key of Object.keys(value).sort()) {
    if (defaults.get(key) !== value[key]) canonical[key] = canonicalize(value[key], defaults);
  }
  return canonical;
}
