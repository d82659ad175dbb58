/*
 * Merges the extraction results of several sources and finds which entities recur together.
 * Mentions with the same type and normalised name fold into one entity, which keeps a source index
 * and temporary id for each mention. Those references decide which claims and edges survive once
 * weak entities are cut, and they also tell the pair count which sources an entity appears in.
 * Temporary ids mean something within one result only, so they must travel with their source
 * index.
 */
import type { EntityType } from '../graph/entities.ts';
import { normalizeEntityName } from '../graph/entityNames.ts';
import type { ExtractedClaim, ExtractedEdge, ExtractedEntity, ExtractionResult } from './extractionResult.ts';

const DEFAULT_SALIENCE = 0.5;
const MIN_SALIENCE = 0.3;
const MAX_PAIRS_PER_ENTITY = 6;
const MIN_SHARED_SOURCES = 2;

export interface ConsolidatedEntity {
  /** The type, `::` and the normalised name. */
  key: string;
  canonicalName: string;
  type: EntityType;
  aliases: string[];
  summary?: string;
  /**
   * A sum over the mentions, not an average, so an entity that is mentioned often can outrank one
   * that is salient once.
   */
  totalSalience: number;
  mentionCount: number;
  contributingTempIds: { sourceIndex: number; tempId: string }[];
}

/** A source index is the position of a result in the list that was consolidated. */
export interface ConsolidatedBatch {
  entities: ConsolidatedEntity[];
  claims: (ExtractedClaim & { sourceIndex: number })[];
  edges: (ExtractedEdge & { sourceIndex: number })[];
  droppedEntityCount: number;
}

export interface CoOccurrencePair {
  fromKey: string;
  toKey: string;
  /** In how many sources both appear. */
  weight: number;
}

/** How an entity is addressed across the results of a batch. */
export const referenceOf = (sourceIndex: number, tempId: string): string => `${sourceIndex}:${tempId}`;

/** Folds the results of many sources into one, keeping the strongest entities and what is said of them. */
export function consolidateBatch(
  results: readonly ExtractionResult[],
  { topK, minSalience = MIN_SALIENCE }: { topK: number; minSalience?: number },
): ConsolidatedBatch {
  const all = foldEntities(results);
  // The threshold applies before the cut to `topK`. The sort is stable, so entities of equal
  // salience stay in the order they were first met.
  const entities = all
    .filter(({ totalSalience }) => totalSalience >= minSalience)
    .toSorted((a, b) => b.totalSalience - a.totalSalience)
    .slice(0, topK);
  const kept = new Set(
    entities.flatMap(({ contributingTempIds }) =>
      contributingTempIds.map(({ sourceIndex, tempId }) => referenceOf(sourceIndex, tempId)),
    ),
  );
  const batch: ConsolidatedBatch = {
    entities,
    claims: [],
    edges: [],
    droppedEntityCount: all.length - entities.length,
  };
  results.forEach(({ claims, edges }, sourceIndex) => {
    // A missing id counts as surviving, as there is no entity that could have been dropped.
    const survives = (tempId?: string) => !tempId || kept.has(referenceOf(sourceIndex, tempId));
    // A claim falls with its subject. If just its object was dropped, the claim stays and loses
    // the reference, so no id is left pointing at an entity outside the batch.
    for (const { objectTempId, ...claim } of claims) {
      if (!survives(claim.subjectTempId)) continue;
      batch.claims.push({ ...claim, ...(survives(objectTempId) && { objectTempId }), sourceIndex });
    }
    for (const edge of edges) {
      if (survives(edge.fromTempId) && survives(edge.toTempId)) batch.edges.push({ ...edge, sourceIndex });
    }
  });
  return batch;
}

function foldEntities(results: readonly ExtractionResult[]): ConsolidatedEntity[] {
  const byKey = new Map<string, ConsolidatedEntity>();
  results.forEach(({ entities }, sourceIndex) => {
    for (const mention of entities) {
      const name = normalizeEntityName(mention.canonicalName);
      // A name that normalises to nothing makes no entity and is not part of `droppedEntityCount`,
      // but claims and edges that refer to it are dropped.
      if (!name) continue;
      const key = `${mention.type}::${name}`;
      const entity = byKey.get(key) ?? {
        key,
        canonicalName: '',
        type: mention.type,
        aliases: [],
        totalSalience: 0,
        mentionCount: 0,
        contributingTempIds: [],
      };
      byKey.set(key, entity);
      addMention(entity, mention, sourceIndex);
    }
  });
  return [...byKey.values()];
}

function addMention(entity: ConsolidatedEntity, mention: ExtractedEntity, sourceIndex: number): void {
  const { tempId, aliases = [], summary = '', salience = DEFAULT_SALIENCE } = mention;
  const name = mention.canonicalName.trim();
  // The longer name wins; on equal length the difference is 0 and the title score decides.
  // "Orchard Lane" replaces "orchard lane", both 12 characters, by 2 to 0. The empty starting name
  // loses to the first mention.
  const lead =
    name.length - entity.canonicalName.length || titleScore(name) - titleScore(entity.canonicalName);
  if (lead > 0) entity.canonicalName = name;
  if (summary.length > (entity.summary?.length ?? 0)) entity.summary = summary;
  entity.aliases = [...new Set([...entity.aliases, ...aliases])];
  entity.totalSalience += salience;
  entity.mentionCount++;
  entity.contributingTempIds.push({ sourceIndex, tempId });
}

/** "Orchard Lane" before "ORCHARD LANE" before "orchard lane". */
function titleScore(name: string): number {
  // "Orchard Lane" scores 2, "ORCHARD LANE" 2 - 2/2 = 1 and "orchard lane" 0. Single letters are
  // not counted as shouted, so an initial costs nothing.
  const words = name.split(/\s+/);
  const capitalised = words.filter((word) => /^[A-Z]/.test(word));
  const shouted = words.filter((word) => word.length > 1 && word === word.toUpperCase());
  return capitalised.length - shouted.length / 2;
}

type Mentioned = Pick<ConsolidatedEntity, 'key' | 'contributingTempIds'>;

/** The entities that keep appearing together, strongest pair first. */
export function computeCoOccurrenceEdges(
  entities: readonly Mentioned[],
  { maxPerEntity = MAX_PAIRS_PER_ENTITY, minWeight = MIN_SHARED_SOURCES } = {},
): CoOccurrencePair[] {
  // Ties are ordered by key, so the same input gives the same pairs when the limit below cuts some
  // off.
  const candidates = countPairs(entities)
    .filter(({ weight }) => weight >= minWeight)
    .toSorted((a, b) => b.weight - a.weight || (a.fromKey + a.toKey).localeCompare(b.fromKey + b.toKey));
  const degrees = new Map<string, number>();
  const kept: CoOccurrencePair[] = [];
  // Greedy, so strong pairs take the places first. With a limit of 1, A–B at weight 3 shuts out
  // B–C at weight 2, but C's place stays free for a later pair.
  for (const pair of candidates) {
    const ends = [pair.fromKey, pair.toKey];
    if (ends.some((key) => (degrees.get(key) ?? 0) >= maxPerEntity)) continue;
    for (const key of ends) degrees.set(key, (degrees.get(key) ?? 0) + 1);
    kept.push(pair);
  }
  return kept;
}

function countPairs(entities: readonly Mentioned[]): CoOccurrencePair[] {
  const keysBySource = new Map<number, Set<string>>();
  for (const { key, contributingTempIds } of entities) {
    for (const { sourceIndex } of contributingTempIds) {
      // A set, so that an entity mentioned twice in one source still counts once towards a weight.
      keysBySource.set(sourceIndex, (keysBySource.get(sourceIndex) ?? new Set<string>()).add(key));
    }
  }
  const pairs = new Map<string, CoOccurrencePair>();
  for (const keys of keysBySource.values()) {
    // Sorting gives two keys the same order in each source. Otherwise A–B and B–A would be counted
    // as separate pairs.
    const sorted = [...keys].toSorted();
    sorted.forEach((fromKey, position) => {
      for (const toKey of sorted.slice(position + 1)) {
        // No key holds a line break.
        const id = `${fromKey}\n${toKey}`;
        pairs.set(id, { fromKey, toKey, weight: (pairs.get(id)?.weight ?? 0) + 1 });
      }
    });
  }
  return [...pairs.values()];
}
