/** What the graph, the wiki and the claims panel share. */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';

type Outputs = inferRouterOutputs<AppRouter>['knowledge'];
export type Entity = Outputs['listEntities'][number];
export type Claim = Outputs['listClaims'][number];
export type Projection = Outputs['listProjections'][number];
export type BuildResult = Outputs['buildGraph'];

/**
 * The order here is the order of the legend's buttons.
 */
const ENTITY_TYPES: readonly Entity['type'][] = [
  'organization',
  'person',
  'project',
  'product',
  'decision',
  'concept',
  'capability',
  'certification',
  'bid_policy',
  'preference_subject',
  'topic',
  'tool',
  'other',
];

/**
 * Looked up by any string, so types without an entry are expected, and other is required as their
 * fallback.
 */
const TYPE_COLORS: Partial<Record<string, string>> & { other: string } = {
  organization: 'var(--series-1)',
  person: 'var(--series-2)',
  project: 'var(--series-3)',
  product: 'var(--series-4)',
  decision: 'var(--series-5)',
  concept: 'var(--series-6)',
  other: 'var(--series-other)',
};
export const FILE_NODE_COLOR = 'var(--series-other)';

export const typeColor = (type: string): string => TYPE_COLORS[type] ?? TYPE_COLORS.other;

/**
 * "bid_policy" becomes "Bid Policy". Only the first underscore is replaced, and no listed type has
 * two.
 */
export const typeLabel = (type: string): string =>
  type.replace('_', ' ').replaceAll(/\b\w/g, (letter) => letter.toUpperCase());

/**
 * Filters the fixed list, so duplicates fold together, the order of items has no effect, and a
 * type that is not listed is left out.
 */
export function typesAmong(items: readonly { type: string }[]): Entity['type'][] {
  const present = new Set(items.map(({ type }) => type));
  return ENTITY_TYPES.filter((type) => present.has(type));
}

export const percent = (share: number): string => `${Math.round(share * 100)}%`;

export const countEntities = (count: number): string => `${count} ${count === 1 ? 'entity' : 'entities'}`;

/**
 * A subject without claims has no key, so callers supply their own empty value.
 */
export const claimsBySubject = <Row extends Pick<Claim, 'subjectEntityId'>>(claims: readonly Row[]) =>
  Map.groupBy(claims, (claim) => claim.subjectEntityId);
