import { isEffectivelyEmpty } from '#shared/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import type { Draft } from './sessions.ts';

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

function canonicalizeJsonValue(value: unknown, defaults: Map<string, unknown>): unknown {
  if (Array.isArray(value)) return value.map((item) => canonicalizeJsonValue(item, defaults));
  if (!isRecord(value)) return value;
  const canonical: Record<string, unknown> = {};
  for (const key of Object.keys(value).sort()) {
    if (defaults.get(key) !== value[key]) canonical[key] = canonicalizeJsonValue(value[key], defaults);
  }
  return canonical;
}

function normalize(content: string, type: ArtifactType): string {
  try {
    const defaults = type === 'spreadsheet' || type === 'slides' ? NO_DEFAULTS : BLOCK_DEFAULTS;
    return JSON.stringify(canonicalizeJsonValue(JSON.parse(content), defaults));
  } catch {
    return content.replaceAll('\r\n', '\n');
  }
}

/** Every key that is pressed is compared with the same stored text. */
let lastClean: { content: string; type: ArtifactType; normalized: string; isEmpty: boolean } | undefined;

function readClean(content: string, type: ArtifactType) {
  if (lastClean?.content !== content || lastClean.type !== type) {
    const isEmpty = isEffectivelyEmpty(content, type);
    lastClean = { content, type, normalized: normalize(content, type), isEmpty };
  }
  return lastClean;
}

/** None for another spelling of what is stored, and none for an editor that reports nothing for a moment. */
export function makeDraft(input: string, cleanContent: string, type: ArtifactType): Draft {
  if (input === cleanContent) return { kind: 'none' };
  const clean = readClean(cleanContent, type);
  if (normalize(input, type) === clean.normalized) return { kind: 'none' };
  if (!clean.isEmpty && isEffectivelyEmpty(input, type)) return { kind: 'none' };
  return { kind: 'pending', content: input };
}
