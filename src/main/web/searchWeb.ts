/*
 * Turns a query into web results, either from Tavily with the owner's key or, when there is none,
 * from a proxy with the token of their account. searchWeb settles the number of results and picks
 * the way; both ways send through post() and read the rows with resultsOf(), so a caller sees one
 * shape. The direct way throws for a status that it has no sentence for, and searchWeb makes the
 * sentence, while the managed way catches its own failures. Nothing is remembered between calls.
 */
import { resolveManagedWebSearch, type ManagedCredential } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getApiKey } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';

const log = createLogger('web-search');

const SEARCH_URL = 'https://api.tavily.com';
const DEFAULT_RESULTS = 5;
const DIRECT_MAX_RESULTS = 20;
/**
 * Applied after the direct limit, so a wish for 1000 becomes 20 and then 10.
 */
const MANAGED_MAX_RESULTS = 10;
const TIMEOUT_MS = 45_000;
/**
 * Bounds what a service's own complaint can add to an error or to the log.
 */
const MAX_REASON_CHARS = 300;
/** Too many requests, and a plan or its allowance used up. */
const QUOTA_STATUSES: ReadonlySet<number> = new Set([429, 432, 433]);

export interface WebSearchOptions {
  /** 5 when it is left out. */
  maxResults?: number | undefined;
  timeRange?: string | undefined;
  topic?: string | undefined;
  includeDomains?: string[] | undefined;
  searchDepth?: string | undefined;
  /** What the log says in the place of a query that may hold a secret. */
  loggedQuery?: string | undefined;
  signal?: AbortSignal | undefined;
  /** A key of the owner's that is not saved yet, in the place of the saved one. */
  newKey?: string | undefined;
}

export interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
  /**
   * Left out, not empty, when the service sends none; the same goes for publishedAt, which is
   * passed on as it came, unparsed.
   */
  content?: string;
  publishedAt?: string;
}

/** `rejected`: it is the key that is wrong. */
export type WebSearchAnswer = { results: WebSearchResult[] } | { error: string; rejected?: true };

/** The saved key wins, so that trying it in the settings tries that one. */
const ownKey = (): string | undefined => getApiKey('tavily') ?? process.env.TAVILY_API_KEY?.trim();

/** Whether a search has a key or an account to go through. */
export const isWebSearchAvailable = async (): Promise<boolean> =>
  Boolean(ownKey() || (await resolveManagedWebSearch()));

/** Searches with the owner's own key, or else through their account. A failure is an answer, never thrown. */
export async function searchWeb(query: string, options: WebSearchOptions = {}): Promise<WebSearchAnswer> {
  if (!query.trim()) return { error: 'Search query cannot be empty' };
  // Rounded down before it is bounded: 2.5 gives 2, 0 gives 1 and 1000 gives 20. NaN and Infinity
  // are no wish at all and give 5.
  const wanted = Math.floor(Number(options.maxResults ?? DEFAULT_RESULTS));
  const maxResults = Number.isFinite(wanted)
    ? Math.min(Math.max(wanted, 1), DIRECT_MAX_RESULTS)
    : DEFAULT_RESULTS;
  try {
    const key = options.newKey ?? ownKey();
    // The `await` is needed here and below: a promise returned bare would reject outside this
    // `try`, and the caller would get an exception.
    if (key) return await searchWithKey(query, maxResults, key, options);
    const managed = await resolveManagedWebSearch();
    if (managed) return await searchWebManaged(query, maxResults, managed, options);
    return {
      error: 'No Tavily API key configured. Add one in Settings > Credentials or set TAVILY_API_KEY.',
    };
  } catch (error) {
    const reason = reasonOf(error);
    log.warn({ reason }, 'Web search failed');
    return { error: `Web search failed: ${reason}` };
  }
}

async function searchWithKey(
  query: string,
  maxResults: number,
  key: string,
  { timeRange, topic, includeDomains, searchDepth, signal, loggedQuery = query }: WebSearchOptions,
): Promise<WebSearchAnswer> {
  // JSON.stringify() drops fields that are undefined, so the service sees only the options that
  // were given. An empty list of domains counts as none.
  const response = await post(process.env.TAVILY_BASE_URL || SEARCH_URL, key, signal, {
    query,
    max_results: maxResults,
    include_answer: false,
    time_range: timeRange,
    topic,
    include_domains: includeDomains?.length ? includeDomains : undefined,
    search_depth: searchDepth,
  });
  if (response.ok) {
    const results = resultsOf(await response.json());
    log.info({ query: loggedQuery, count: results.length, timeRange, topic }, 'Web search completed');
    return { results };
  }
  // An error page need not be JSON. With null the message below makes do with the status.
  const body: unknown = await response.json().catch(() => null);
  // Only this status sets `rejected`; a used-up plan says nothing against the key. post() also
  // answers 401 by itself for a key that cannot go into a header.
  if (response.status === 401) {
    log.warn('Tavily API key invalid or expired');
    return {
      error: 'Tavily API key is invalid or expired. Check Settings > Credentials.',
      rejected: true,
    };
  }
  if (QUOTA_STATUSES.has(response.status)) {
    log.warn('Tavily rate limit or quota exceeded');
    return {
      error: 'Tavily rate limit or quota exceeded. Try again later or add your own API key in Settings.',
    };
  }
  const detail = isRecord(body) && isRecord(body.detail) ? text(body.detail.error) : '';
  // Caught in searchWeb, which puts its own words in front: "Web search failed: HTTP 500: Internal
  // Server Error".
  throw new Error(`HTTP ${response.status}${detail && `: ${detail.slice(0, MAX_REASON_CHARS)}`}`);
}

async function searchWebManaged(
  query: string,
  requested: number,
  { endpoint, token }: ManagedCredential,
  { timeRange, topic, includeDomains, searchDepth, signal, loggedQuery = query }: WebSearchOptions,
): Promise<WebSearchAnswer> {
  const maxResults = Math.min(requested, MANAGED_MAX_RESULTS);
  if (maxResults < requested) {
    log.info({ requested, sent: maxResults }, 'Managed web search: maxResults reduced to the proxy limit');
  }
  const domains = includeDomains?.length ? includeDomains : undefined;
  // Only a warning: both fields still go out in the body, and the search goes on without a word to
  // the caller.
  if (domains || searchDepth) {
    log.warn(
      'Managed web search: includeDomains/searchDepth are not supported by the proxy and will be ignored',
    );
  }
  // Caught here and not in searchWeb, so that the sentence says which way failed.
  try {
    const body = { query, maxResults, timeRange, topic, includeDomains: domains, searchDepth };
    const response = await post(endpoint, token, signal, body);
    if (response.ok) {
      const results = resultsOf(await response.json());
      log.info({ query: loggedQuery, count: results.length, managed: true }, 'Managed web search completed');
      return { results };
    }
    const { status } = response;
    // Read as text, since the reason is only quoted. If the body cannot be read, the status stands
    // alone.
    const reason = (await response.text().catch(() => '')).slice(0, MAX_REASON_CHARS).trim();
    if (status === 403 || status === 429) {
      return {
        error:
          'Managed web search is unavailable right now. Add your own Tavily API key in Settings > Credentials.',
      };
    }
    log.warn({ status, reason }, 'Managed web search rejected');
    return { error: `Managed web search failed (HTTP ${status})${reason && `: ${reason}`}.` };
  } catch (error) {
    const reason = reasonOf(error);
    log.warn({ reason }, 'Managed web search failed');
    return { error: `Managed web search failed: ${reason}` };
  }
}

/**
 * Sends the key or the token as a bearer to `/search` under the given address. A bearer with a
 * space, a line break or a sign outside ASCII is never sent and gets a 401 made here, so it takes
 * the same path as one that the service refuses.
 */
async function post(service: string, bearer: string, signal: AbortSignal | undefined, body: object) {
  // The complaint of fetch() about such a header would quote the key.
  if (/[^\x21-\x7E]/.test(bearer)) return new Response(null, { status: 401 });
  // fetch() also resolves for error statuses, so both callers check `ok`. The signal still holds
  // while the body is read: the 45 seconds cover the whole exchange.
  return fetch(`${service}/search`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${bearer}` },
    body: JSON.stringify(body),
    signal: AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]),
  });
}

/**
 * AbortSignal.timeout() rejects with a TimeoutError, and Node's fetch() reports a broken
 * connection only as "fetch failed". Both get a plain sentence; other messages pass through.
 */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error.name === 'TimeoutError') return 'the search service timed out.';
  return error.message === 'fetch failed'
    ? 'the network connection to the search service failed.'
    : error.message;
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Anything but a list under `results` counts as no results, and rows that are not objects are
 * dropped. Both spellings of a field are read, so one function serves both services.
 */
function resultsOf(body: unknown): WebSearchResult[] {
  const rows: unknown[] = isRecord(body) && Array.isArray(body.results) ? body.results : [];
  return rows.filter(isRecord).map((row) => {
    const content = text(row.raw_content ?? row.rawContent);
    const publishedAt = text(row.published_date ?? row.publishedDate);
    return {
      title: text(row.title),
      url: text(row.url),
      snippet: text(row.content),
      ...(content && { content }),
      ...(publishedAt && { publishedAt }),
    };
  });
}
