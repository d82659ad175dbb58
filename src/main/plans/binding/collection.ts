import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';

/** What all steps of one record pipeline share. */
export interface CollectionInfo {
  name: string;
  entityType: string;
  identityField: string;
  /** Where the keys of handled records are remembered across runs. */
  streamName: string;
  dedupUnit?: string;
}

const DEFAULT_IDENTITY_FIELD = 'url';

const IRREGULAR_PLURALS: ReadonlyMap<string, string> = new Map([
  ['analysis', 'analyses'],
  ['child', 'children'],
  ['criterion', 'criteria'],
  ['news', 'news'],
  ['person', 'people'],
  ['series', 'series'],
]);

export function applyPluralRules(type: string): string {
  const irregular = IRREGULAR_PLURALS.get(type.toLowerCase());
  if (irregular) {
    return type === type.toUpperCase() ? irregular.toUpperCase() : type.charAt(0) + irregular.slice(1);
  }
  if (/[b-df-hj-np-tv-z]y$/i.test(type)) return `${type.slice(0, -1)}ies`;
  return /(?:[sxz]|[cs]h)$/i.test(type) ? `${type}es` : `${type}s`;
}

/** Letters of every script stay, or all titles in one of them would share a stream. */
const slug = (text: string, separator: string): string =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(separator);

/** Undefined when nothing says what kind of record the plan handles. */
export function buildCollectionInfo(
  { title, operations }: SemanticPlan,
  { entity }: AuthoringRequirements,
): CollectionInfo | undefined {
  const entityType = entity?.type || operations.find((op) => op.entityType)?.entityType;
  if (!entityType) return undefined;
  return {
    name: entity?.collectionName || slug(entity?.pluralLabel ?? '', '_') || applyPluralRules(entityType),
    entityType,
    identityField: entity?.identityHint || DEFAULT_IDENTITY_FIELD,
    // A stream named after the title forgets everything when the playbook is renamed.
    streamName: entity?.dedupStream || `${slug(title, '-')}:${entityType}`,
    ...(entity?.dedupUnit && { dedupUnit: entity.dedupUnit }),
  };
}

const QUOTED = String.raw`[\x60"']([a-z]\w*)[\x60"']`;
const UNQUOTED = String.raw`\b([a-z][a-z\d]*_\w*)`;
const MENTIONS = [QUOTED, UNQUOTED].flatMap((name) => [
  new RegExp(String.raw`\bcollection\s+${name}`, 'gi'),
  new RegExp(String.raw`${name}\s+collection\b`, 'gi'),
]);

/**
 * Gives every collection that the text speaks of the name of the real one. In "call stage_record
 * collection …" the tool only looks like one, which `isTool` tells.
 */
export function alignCollectionMentions(
  text: string,
  collectionName: string,
  isTool: (name: string) => boolean = () => false,
): string {
  const names = new Set(MENTIONS.flatMap((form) => Array.from(text.matchAll(form), ([, name]) => name)));
  return text.replace(/\w+/g, (word) => (names.has(word) && !isTool(word) ? collectionName : word));
}
