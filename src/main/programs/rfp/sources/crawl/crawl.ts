/** A web search finds many lists of bids and few notices. The crawl opens the lists and reads what fits. */
import type { AgentTask } from '#main/contracts/agents.ts';
import { runWorkbench } from '#main/tools/index.ts';
import {
  discardBody,
  extractWebContent,
  fetchWithTimeout,
  mediaType,
  readText,
  WebError,
} from '#main/web/index.ts';
import { PUBLIC_WEB_SOURCE, specificRfpTitle } from '#shared/rfp/index.ts';
import { recordKey, type ScreenedRecord } from '../../discovery/screening/rankRecord.ts';
import { screenPublicWebRfpRecords } from '../../discovery/screening/screenRecords.ts';
import type { TaskRow } from '../../scans/scanRows.ts';
import {
  failPublicWebCrawlPage,
  finishPublicWebCrawlPage,
  planPublicWebCrawlPage,
  type CrawlTarget,
} from './crawlPages.ts';
import { extractPublicWebDetailLinks, safePublicUrl, type DetailLink } from './detailLinks.ts';

const MAX_HTML_BYTES = 1_000_000;
/** Of one page, with its redirects and its reading. */
const PAGE_TIMEOUT_MS = 20_000;
const MAX_EVIDENCE_CHARS = 60_000;

export interface CrawlCandidate {
  title: string;
  url: string;
  snippet: string;
  evidenceId: string | undefined;
  __rfpCrawlProvenance: { parentUrl: string; anchorText: string; relation: 'detail_link' };
}

interface Crawl {
  task: AgentTask;
  worker: TaskRow;
  products: string;
  /** Called inside the transaction that ends the candidate's page. */
  keep(candidate: CrawlCandidate): void;
}

async function readHtml(response: Response): Promise<string> {
  const refusal =
    (!response.ok && `http_${response.status}`) ||
    (!/^(?:text\/html|application\/xhtml\+xml)$/.test(mediaType(response)) && 'not_html') ||
    (Number(response.headers.get('content-length')) > MAX_HTML_BYTES && 'page_too_large');
  if (refusal) {
    await discardBody(response);
    throw new Error(refusal);
  }
  return readText(response).catch((cause: unknown) => {
    throw cause instanceof WebError && cause.code === 'too_large'
      ? new Error('page_too_large', { cause })
      : cause;
  });
}

/** `url` is where the redirects ended, each of them on the public web. */
async function fetchHtml(address: string, signal: AbortSignal): Promise<{ url: string; html: string }> {
  const headers = { Accept: 'text/html,application/xhtml+xml' };
  const response = await fetchWithTimeout(address, { headers, signal, maxBytes: MAX_HTML_BYTES });
  return { url: response.url, html: await readHtml(response) };
}

/** Undefined unless the page is a notice of one opportunity. */
async function fetchPublicWebDetailCandidate(link: DetailLink, products: string, signal: AbortSignal) {
  const fetched = await fetchHtml(link.url, signal);
  // What another site says must not pass for the buyer's own words.
  const url = safePublicUrl(fetched.url);
  if (!url || new URL(url).host !== new URL(link.url).host) return undefined;
  const page = await extractWebContent(url, fetched.html, { allowRemoteFallback: false, signal });
  const content = page.markdownClean.slice(0, MAX_EVIDENCE_CHARS).toWellFormed();
  const given = (page.title !== 'Untitled' && page.title) || link.anchorText;
  const title = specificRfpTitle(given.slice(0, 300), [
    link.anchorText,
    content.slice(0, 4000),
  ]).toWellFormed();
  const summary = [page.description, content.slice(0, 2000)].filter(Boolean).join('\n').slice(0, 2500);
  const record = { sourceId: PUBLIC_WEB_SOURCE, externalId: url, url, title, summary };
  const isNotice = screenPublicWebRfpRecords([record], products, 1).selectedCount > 0;
  return isNotice ? { title, url, snippet: summary.toWellFormed(), content } : undefined;
}

/** Undefined for a page that was not read. Its failure is its own, and the crawl goes on. */
async function visit<Found>(
  worker: TaskRow,
  target: CrawlTarget,
  read: (signal: AbortSignal) => Promise<Found>,
  keep?: (found: Found) => void,
): Promise<Found | undefined> {
  const page = planPublicWebCrawlPage(worker, target);
  if (!page) return undefined;
  let found: Found;
  try {
    found = await read(AbortSignal.timeout(PAGE_TIMEOUT_MS));
  } catch (error) {
    failPublicWebCrawlPage(page, error);
    return undefined;
  }
  finishPublicWebCrawlPage(page, () => keep?.(found));
  return found;
}

async function crawlSeed(crawl: Crawl, seedUrl: string): Promise<void> {
  const { task, worker, products } = crawl;
  const links = await visit(worker, { kind: 'seed', seedUrl, targetUrl: seedUrl }, async (signal) => {
    const { url, html } = await fetchHtml(seedUrl, signal);
    return extractPublicWebDetailLinks(html, url, products, signal);
  });
  for (const link of links ?? []) {
    await visit(
      worker,
      { kind: 'detail', seedUrl, targetUrl: link.url },
      (signal) => fetchPublicWebDetailCandidate(link, products, signal),
      (notice) => {
        if (!notice) return;
        const { title, url, snippet, content } = notice;
        const sourceTool = 'rfp_public_web_detail_crawl';
        crawl.keep({
          title,
          url,
          snippet,
          evidenceId: runWorkbench.writeEvidence({ task, sourceTool, url, title, content }) ?? undefined,
          __rfpCrawlProvenance: { parentUrl: seedUrl, anchorText: link.anchorText, relation: 'detail_link' },
        });
      },
    );
  }
}

/**
 * One page at a time, and each is kept as soon as it is read, so that the deadline costs only the one in flight.
 * Fails once discovery has closed.
 */
export async function crawlPublicWebRoutingSeeds({
  records,
  ...crawl
}: Crawl & { records: readonly ScreenedRecord[] }): Promise<void> {
  const { decisions } = screenPublicWebRfpRecords(records, crawl.products, 0);
  const seeds = records
    .filter((record) => decisions.get(recordKey(record))?.pageType === 'routing/index page')
    .flatMap(({ url }) => safePublicUrl(url ?? '') ?? []);
  for (const seedUrl of new Set(seeds)) await crawlSeed(crawl, seedUrl);
}
