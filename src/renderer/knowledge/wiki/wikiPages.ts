/*
 * Works out which wiki pages to show for a search and a filter, and finds the entity that a
 * written name refers to. Both functions leave out tools and ignore case and outer spaces. They
 * build new results from the arrays given and change neither of them.
 */
import type { Entity, Projection } from '../graph/entities.ts';

export const ENTITY_FILTERS = ['person', 'organization', 'project', 'decision', 'concept', 'other'];
export const TOPIC_FILTERS = ['preferences', 'workflows', 'priorities'];

export type WikiItem =
  | { kind: 'entity'; id: string; entity: Entity; projection: Projection | undefined }
  | { kind: 'topic'; id: string; projection: Projection };

/** Entities first, found by their name; then topics, found by title or text. */
export function listPages(
  entities: readonly Entity[],
  projections: readonly Projection[],
  search: string,
  filter: string,
): WikiItem[] {
  // An empty or blank search becomes an empty string, which every text includes, so nothing is
  // filtered out by it.
  const words = search.trim().toLowerCase();
  const matches = (text: string) => text.toLowerCase().includes(words);
  // The filter must also be in the group's own list, so "person" can never let a topic through,
  // nor "preferences" an entity.
  const passes = (value: string, filters: string[]) =>
    filter === 'all' || (filter === value && filters.includes(filter));
  // Entity projections are looked up by key, which holds the entity's id. An entity without one is
  // still listed, with projection undefined.
  const pages = new Map(projections.filter(({ kind }) => kind === 'entity').map((page) => [page.key, page]));
  return [
    ...entities
      .filter(
        ({ type, canonicalName }) =>
          type !== 'tool' && passes(type, ENTITY_FILTERS) && matches(canonicalName),
      )
      .map((entity): WikiItem => ({
        kind: 'entity',
        id: `entity:${entity.id}`,
        entity,
        projection: pages.get(entity.id),
      })),
    ...projections
      .filter(
        ({ kind, key, title, body }) =>
          kind === 'topic' && passes(key, TOPIC_FILTERS) && [title, body].some(matches),
      )
      .map((projection): WikiItem => ({ kind: 'topic', id: `topic:${projection.id}`, projection })),
  ];
}

/** Finds an entity by its name, whatever the case. Of namesakes the first wins, which is the most mentioned. */
export function entityFinder(entities: readonly Entity[]): (name: string) => Entity | undefined {
  // Used both for building the index and for asking it; the two must normalise alike or lookups
  // would miss.
  const keyOf = (name: string) => name.trim().toLowerCase();
  const byName = Map.groupBy(
    entities.filter(({ type }) => type !== 'tool'),
    ({ canonicalName }) => keyOf(canonicalName),
  );
  return (name) => byName.get(keyOf(name))?.[0];
}
