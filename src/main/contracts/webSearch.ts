import { service } from './service.ts';

export interface WebSearchOptions {
  /** 5 when it is left out. */
  maxResults?: number;
  timeRange?: string;
  topic?: string;
  includeDomains?: string[];
  searchDepth?: string;
}

export interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
  content?: string;
  publishedAt?: string;
}

/** A search of the web with the owner's own key for it, or through their account. */
export interface WebSearch {
  /** Never throws: a search that failed answers a sentence for the owner. */
  searchWeb(
    query: string,
    options?: WebSearchOptions,
  ): Promise<{ results: WebSearchResult[] } | { error: string }>;
}

export const webSearch = service<WebSearch>('the web search');
