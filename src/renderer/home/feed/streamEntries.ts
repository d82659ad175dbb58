import {
  classifyFeedCategory,
  type DecisionCard,
  type FeedBand,
  type FeedCategory,
} from '#shared/feed/index.ts';
import { homeDecisionCardKey, type HomeCandidate, type HomeEntry } from '#shared/home/index.ts';

export interface StreamRow {
  /** Stays the same however the row's content changes. */
  key: string;
  entry: HomeEntry;
  /** Under which heading it stands where all is shown. */
  band: FeedBand;
  /** Rows that come one after another, such as the steps of the set-up: the next takes the place of the last. */
  series?: string | undefined;
}

/** A row's place in the list. */
export interface Slot<Row = StreamRow> {
  row: Row;
  /** It has left, and its place is kept so that nothing moves up under the pointer. */
  isGone: boolean;
}

export const rowOf = ({
  id,
  value,
  band,
}: Pick<HomeCandidate<HomeEntry>, 'id' | 'value'> & Pick<StreamRow, 'band'>): StreamRow => ({
  key: value.type === 'decision' ? homeDecisionCardKey(value.card) : id,
  entry: value,
  band,
  series: value.type === 'decision' && value.card.kind === 'setup' ? 'setup' : undefined,
});

export const titleOf = (entry: HomeEntry): string =>
  entry.type === 'decision' ? entry.card.title : entry.item.headline;

/** What the owner has to do is found as such, whatever it is about. */
export type StreamCategory = FeedCategory | 'todos';

const KIND_CATEGORIES: Partial<Record<DecisionCard['kind'], StreamCategory>> = {
  todo: 'todos',
  mail_sender: 'communication',
  rfp_bid_decision: 'opportunities',
  rfp_deadline: 'opportunities',
  rfp_outcome: 'opportunities',
  rfp_amendment: 'opportunities',
};

/** Undefined for what is about Tavrin itself. */
export function categoryOf(entry: HomeEntry): StreamCategory | undefined {
  if (entry.type === 'feed') {
    const { category, topic, headline, teaser } = entry.item;
    return category ?? classifyFeedCategory(topic, headline, teaser);
  }
  const { kind, title, meta, what } = entry.card;
  if (kind === 'setup') return undefined;
  return KIND_CATEGORIES[kind] ?? classifyFeedCategory(title, meta ?? '', what ?? '');
}

/** It is a time in epoch milliseconds. */
export const timeOf = (entry: HomeEntry, now: number): number =>
  entry.type === 'feed' ? Date.parse(entry.item.createdAt) : now - entry.card.ageMs;

export function textsOf(entry: HomeEntry): string {
  if (entry.type === 'decision') {
    const { title, meta, what, agentName } = entry.card;
    return [title, meta, what, agentName].join('\n');
  }
  const { headline, teaser, topic, lede, narrative, highlights, recommendation } = entry.item;
  return [headline, teaser, topic, lede, ...narrative, ...highlights, recommendation].join('\n');
}
