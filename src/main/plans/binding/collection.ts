import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';

/** What all steps of one record pipeline share. */
export interface CollectionInfo {
  name: string;
  entityType: string;
  identityField: string;
  /** The fields whose new value brings a handled record back, with the earlier one in `before`. */
  changesIn: readonly string[];
  /** Where the keys of handled records are remembered across runs. */
  streamName: string;
  dedupUnit?: string;
}

const DEFAULT_IDENTITY_FIELD = 'url';

/** They remember, collect or publish records, which needs a name for them. */
const COLLECTING: ReadonlySet<SemanticOperationType> = new Set([
  'filter_unseen',
  'stage_records',
  'emit_records',
]);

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
  const named = entity?.type || operations.find((op) => op.entityType)?.entityType;
  const entityType = named || (operations.some(({ type }) => COLLECTING.has(type)) ? undefined : 'item');
  if (!entityType) return undefined;
  return {
    name: entity?.collectionName || slug(entity?.pluralLabel ?? '', '_') || applyPluralRules(entityType),
    entityType,
    identityField: entity?.identityHint || DEFAULT_IDENTITY_FIELD,
    changesIn: entity?.changesIn ?? [],
    // A stream named after the title forgets everything when the playbook is renamed.
    streamName: entity?.dedupStream || `${slug(title, '-')}:${entityType}`,
    ...(entity?.dedupUnit && { dedupUnit: entity.dedupUnit }),
  };
}

/** Only the application's own names have an underscore. "The Summer collection" is the owner's. */
const NAME = String.raw`([a-z][a-z\d]*_\w*)`;
const MENTIONS = [
  new RegExp(String.raw`\bcollection\s+[\x60"']?${NAME}`, 'gi'),
  new RegExp(String.raw`\b${NAME}[\x60"']?\s+collection\b`, 'gi'),
];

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
