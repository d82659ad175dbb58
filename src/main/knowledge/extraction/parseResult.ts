/*
 * Turns the raw text of a model's answer into entities, claims and edges. The outermost braces are
 * cut out and parsed, then each list is filtered on its own, with every field checked, since the
 * model may send anything. Entities come first, because edges are kept only between entities that
 * passed. An answer that cannot be parsed gives the failed result, while missing or malformed
 * lists merely count as empty.
 */
import { createLogger } from '#main/log/index.ts';
import { clampToUnit } from '../graph/claims.ts';
import type { EntityType } from '../graph/entities.ts';
import {
  failedResult,
  type ExtractedClaim,
  type ExtractedEdge,
  type ExtractedEntity,
  type ExtractionResult,
} from './extractionResult.ts';

const log = createLogger('claim-extractor');

const MAX_NAME_CHARS = 200;
const MAX_LABEL_CHARS = 100;
const MAX_SENTENCE_CHARS = 500;
const LOGGED_ANSWER_CHARS = 200;
/**
 * The limit itself passes: 0.4 is kept, 0.35 is not.
 */
const MIN_DURABILITY = 0.4;

/** The graph knows further types, under which models file mostly noise. */
export const EXTRACTED_TYPES = ['person', 'project', 'decision', 'organization', 'topic'] as const;

const COMMAND_VERBS = new Set(
  `add calculate compute format create update delete remove sort filter merge split copy paste save load
   import export rename modify edit insert append prepend refresh reload send cancel undo redo clear reset
   enable disable install uninstall highlight select deselect check uncheck show hide open close print
   download upload`.split(/\s+/),
);

type Fields = Record<string, unknown>;

/**
 * Anything but an array counts as an empty list, and null is sorted out by hand because its
 * `typeof` is "object" too.
 */
const objectsOf = (list: unknown): Fields[] =>
  Array.isArray(list) ? list.filter((item): item is Fields => typeof item === 'object' && item !== null) : [];

/**
 * Too long a text is cut, not refused; without `maxChars` it stays whole. An empty string comes
 * back as it is, so callers test for falsy values.
 */
const textOf = (value: unknown, maxChars?: number): string | undefined =>
  typeof value === 'string' ? value.slice(0, maxChars) : undefined;

/**
 * A number in quotes is no score: "0.9" gives undefined, while 7 is clamped to 1.
 */
const scoreOf = (value: unknown): number | undefined =>
  typeof value === 'number' ? clampToUnit(value) : undefined;

/** Keeps commands that a model took for decisions ("Add a column") out of the graph. */
export function isProperNounName(name: string): boolean {
  const [firstWord = ''] = name.trim().split(/\s+/);
  // Digits pass for names like "3M". Only the first word is judged, so "Export Q3 report" is
  // refused for its verb and "Q3 Plan" is kept.
  return /^[A-Z0-9]/.test(firstWord) && !COMMAND_VERBS.has(firstWord.toLowerCase());
}

const coerceEntityType = (value: unknown): EntityType | undefined =>
  EXTRACTED_TYPES.find((type) => type === value);

/** What a model's answer holds that is fit for the graph. Unfit items are dropped one by one, never repaired. */
export function parseResult(answer: string): ExtractionResult {
  // Models may wrap the object in prose, which this cuts away. Two objects in one answer are
  // sliced together and then fail to parse.
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')];
  if (start === -1 || end < start) return failedResult();
  let parsed: Fields;
  try {
    // The slice begins with a brace, so whatever parses is an object and the cast holds.
    parsed = JSON.parse(answer.slice(start, end + 1)) as Fields;
  } catch {
    log.warn(
      { answer: answer.slice(0, LOGGED_ANSWER_CHARS) },
      'claim-extractor: JSON parse failed — returning error result',
    );
    return failedResult();
  }
  const entities = parseEntities(parsed.entities);
  return { entities, claims: parseClaims(parsed.claims), edges: parseEdges(parsed.edges, entities) };
}

function parseEntities(list: unknown): ExtractedEntity[] {
  return objectsOf(list).flatMap((item) => {
    const tempId = textOf(item.tempId);
    // Trimmed after the cut, so a name of blanks becomes empty and is dropped below.
    const canonicalName = textOf(item.canonicalName, MAX_NAME_CHARS)?.trim();
    if (!tempId || !canonicalName) return [];
    const rejected = (message: string) => {
      log.debug({ name: canonicalName }, message);
      return [];
    };
    if (!isProperNounName(canonicalName)) return rejected('claim-extractor: rejected non-proper-noun entity');
    const type = coerceEntityType(item.type);
    if (!type) return rejected('claim-extractor: rejected non-whitelisted type');
    // Salience is read only when durability is no number; a low durability is not rescued by a
    // high salience.
    const salience = scoreOf(item.durability) ?? scoreOf(item.salience);
    if (salience === undefined) return rejected('claim-extractor: rejected entity with no durability score');
    if (salience < MIN_DURABILITY) return rejected('claim-extractor: rejected low-durability entity');
    const aliases = Array.isArray(item.aliases)
      ? item.aliases.filter((alias) => typeof alias === 'string')
      : undefined;
    const summary = textOf(item.summary, MAX_SENTENCE_CHARS);
    return [{ tempId, type, canonicalName, aliases, summary, salience }];
  });
}

function parseClaims(list: unknown): ExtractedClaim[] {
  return objectsOf(list).flatMap((item) => {
    const predicate = textOf(item.predicate, MAX_LABEL_CHARS);
    const statement = textOf(item.statement, MAX_SENTENCE_CHARS);
    if (!predicate || !statement) return [];
    return {
      subjectTempId: textOf(item.subjectTempId),
      predicate,
      objectTempId: textOf(item.objectTempId),
      objectValue: textOf(item.objectValue, MAX_SENTENCE_CHARS),
      statement,
      confidence: scoreOf(item.confidence),
    };
  });
}

function parseEdges(list: unknown, entities: readonly ExtractedEntity[]): ExtractedEdge[] {
  // Looks up the tempId among the kept entities, so an edge to a dropped one fails the check
  // below.
  const kept = (tempId: unknown) => entities.find((entity) => entity.tempId === tempId)?.tempId;
  return objectsOf(list).flatMap((item) => {
    const [fromTempId, toTempId] = [kept(item.fromTempId), kept(item.toTempId)];
    const relation = textOf(item.relation, MAX_LABEL_CHARS);
    if (!fromTempId || !toTempId || !relation) return [];
    return { fromTempId, toTempId, relation, weight: scoreOf(item.weight) };
  });
}
