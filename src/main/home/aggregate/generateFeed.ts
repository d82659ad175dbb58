/** A short list of what is on in a workspace, of several kinds. */
import { keptUntilWrite } from '#main/lib/index.ts';
import { aggregateCards, type AggregatedCard } from './aggregateCards.ts';

const FILTER_MAP = {
  all: null,
  decisions: ['decision_approval', 'decision_input'],
  documents: ['artifact', 'context'],
  insights: ['memory'],
  tasks: ['todo'],
} satisfies Record<string, AggregatedCard['type'][] | null>;
export type FeedFilter = keyof typeof FILTER_MAP;

const CACHE_TTL_MS = 3000;

interface AggregatedFeed {
  cards: AggregatedCard[];
  generatedAt: string;
}

/** Home, the rail and Operations ask at the same moment. An answer of the owner must be out of the count at once. */
const answers = keptUntilWrite<{ feed?: AggregatedFeed; expiresAt: number }>();

/** What waits longest for an answer comes first; of all else the newest. */
function inOrder(one: AggregatedCard, other: AggregatedCard): number {
  if (one.priority !== other.priority) return one.priority - other.priority;
  const older = Date.parse(one.timestamp) - Date.parse(other.timestamp);
  return one.priority === 0 ? older : -older;
}

export function generateFeed(workspaceId: string, filter: FeedFilter = 'all', limit = 20): AggregatedFeed {
  const answer = answers([workspaceId, filter, limit], () => ({ expiresAt: 0 }));
  if (answer.feed && answer.expiresAt > Date.now()) return answer.feed;
  const types: readonly AggregatedCard['type'][] | null = FILTER_MAP[filter];
  const cards = aggregateCards(workspaceId, (type) => types?.includes(type) ?? true);
  answer.feed = { cards: cards.toSorted(inOrder).slice(0, limit), generatedAt: new Date().toISOString() };
  answer.expiresAt = Date.now() + CACHE_TTL_MS;
  return answer.feed;
}
