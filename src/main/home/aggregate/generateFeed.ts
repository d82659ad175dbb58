/** A short list of what is on in a workspace, of several kinds. */
import { eventBus } from '#main/lib/index.ts';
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

const cache = new Map<string, { payload: AggregatedFeed; generation: number; expiresAt: number }>();
let generation = 0;
let isListening = false;

function invalidateCache(): void {
  generation += 1;
  cache.clear();
}

/** What waits longest for an answer comes first; of all else the newest. */
function inOrder(one: AggregatedCard, other: AggregatedCard): number {
  if (one.priority !== other.priority) return one.priority - other.priority;
  const older = Date.parse(one.timestamp) - Date.parse(other.timestamp);
  return one.priority === 0 ? older : -older;
}

export function generateFeed(workspaceId: string, filter: FeedFilter = 'all', limit = 20): AggregatedFeed {
  if (!isListening) eventBus.onAny(invalidateCache);
  isListening = true;

  const key = `${workspaceId}:${filter}:${limit}`;
  const known = cache.get(key);
  if (known && known.generation === generation && known.expiresAt > Date.now()) return known.payload;

  const before = generation;
  const types: readonly AggregatedCard['type'][] | null = FILTER_MAP[filter];
  const cards = aggregateCards(workspaceId, (type) => types?.includes(type) ?? true);
  const payload = {
    cards: cards.toSorted(inOrder).slice(0, limit),
    generatedAt: new Date().toISOString(),
  };
  if (generation === before) cache.set(key, { payload, generation, expiresAt: Date.now() + CACHE_TTL_MS });
  return payload;
}
