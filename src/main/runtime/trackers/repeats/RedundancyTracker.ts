import { hashJson } from '#main/lib/index.ts';
import { deriveQueryClass } from './deriveQueryClass.ts';

const DEFAULT_RECOMMEND_AT = 3;
const DEFAULT_STOP_AT = 5;
/** A query with this many words can still be made narrower. */
const LONG_QUERY_WORDS = 4;

export interface SearchCount {
  tool: string;
  queryClass: string;
  count: number;
}

export interface Recommendation extends SearchCount {
  suggestion: 'narrow' | 'try_different_source' | 'stop';
}

/** Notices that a model makes the very same search again and again. The next page of a list is another search. */
export class RedundancyTracker {
  private readonly counts = new Map<string, SearchCount>();
  private readonly recommendAt: number;
  private readonly stopAt: number;

  constructor({
    recommendAt = DEFAULT_RECOMMEND_AT,
    stopAt = DEFAULT_STOP_AT,
  }: { recommendAt?: number; stopAt?: number } = {}) {
    this.recommendAt = Math.max(2, recommendAt);
    this.stopAt = Math.max(this.recommendAt + 1, stopAt);
  }

  /** Speaks up once for each threshold, on the call that reaches it. */
  record(tool: string, input: unknown): Recommendation | undefined {
    const queryClass = deriveQueryClass(tool, input);
    if (queryClass === undefined) return undefined;
    const key = `${tool}::${hashJson(input)}`;
    const count = (this.counts.get(key)?.count ?? 0) + 1;
    const entry = { tool, queryClass, count };
    this.counts.set(key, entry);
    if (count === this.stopAt) return { ...entry, suggestion: 'stop' };
    if (count !== this.recommendAt) return undefined;
    const isLong = queryClass.split(' ').length >= LONG_QUERY_WORDS;
    return { ...entry, suggestion: isLong ? 'narrow' : 'try_different_source' };
  }

  /** Since something was changed, the same search may find something else. */
  clear(): void {
    this.counts.clear();
  }

  /** Most frequent first. */
  snapshot(): SearchCount[] {
    return [...this.counts.values()].toSorted((a, b) => b.count - a.count);
  }
}
