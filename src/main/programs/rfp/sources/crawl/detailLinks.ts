/** Which links of a buyer's list of bids lead to a notice about what the owner sells. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { readPageLinks } from '#main/web/index.ts';
import { tokensOf } from '../../discovery/screening/rankRecord.ts';

const MAX_PUBLIC_WEB_LINKS_PER_SEED = 5;
const MAX_PRODUCT_TERMS = 60;
const LINKS_PER_TURN = 200;

const TRACKING_PARAMS = new Set(['fbclid', 'gclid', 'msclkid', 'mc_cid', 'mc_eid', '_ga']);
/** A name with a top-level domain, so no address in figures. Where it leads is the guarded fetch's matter. */
const NAMED_HOST = /\.[a-z][a-z\d-]+$/;
const LOCAL_HOST = /\.(?:localhost|local|internal)$/;
const IDENTITY_PARAM = /id|notice|solicitation|opportunity/i;
const DETAIL_PATH =
  /\/(?:bids?|rf[pqi]s?|solicitations?|notices?|opportunit(?:y|ies)|projects?|details?|view)[/_-][^/]/;
const PROCUREMENT_TERMS =
  /\b(?:rf[pqi]s?|ifb|itb|solicitations?|procurement|bids?|tenders?|proposals?|quotes?|quotations?)\b/i;
const GENERIC_INDEX =
  /\/(?:procurement|purchasing|bids?|rfps?|rfqs?|solicitations?|opportunities|notices?)\/?$/;

export interface DetailLink {
  url: string;
  /** The text of the row in which it stands. */
  anchorText: string;
  relevance: number;
}

/** The one form of a page's address; undefined for an address that the crawl never opens. */
export function safePublicUrl(raw: string): string | undefined {
  const url = URL.parse(raw);
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return undefined;
  if (!NAMED_HOST.test(url.hostname) || LOCAL_HOST.test(url.hostname)) return undefined;
  const isTracking = (name: string) => TRACKING_PARAMS.has(name) || name.startsWith('utm_');
  const kept = new URLSearchParams([...url.searchParams].filter(([name]) => !isTracking(name.toLowerCase())));
  kept.sort();
  url.search = kept.toString();
  url.hash = '';
  return url.href;
}

function relevanceOf(
  { pathname, search, searchParams }: URL,
  context: string,
  terms: readonly string[],
): number {
  const path = pathname.toLowerCase();
  const words = context.toLowerCase();
  const hits = terms.filter((term) => words.includes(term)).length;
  if (hits === 0 || GENERIC_INDEX.test(path)) return 0;
  const isDetail = DETAIL_PATH.test(path) || searchParams.keys().some((name) => IDENTITY_PARAM.test(name));
  const isProcurement = PROCUREMENT_TERMS.test(`${context} ${path} ${search}`);
  return isDetail || isProcurement ? hits * 4 + (isProcurement ? 3 : 0) + (isDetail ? 2 : 0) : 0;
}

/** The best comes first. */
export async function extractPublicWebDetailLinks(
  html: string,
  seedUrl: string,
  products: string,
  signal?: AbortSignal,
): Promise<DetailLink[]> {
  const seed = safePublicUrl(seedUrl);
  if (!seed) return [];
  const terms = [...tokensOf(products)].filter(({ length }) => length > 3).slice(0, MAX_PRODUCT_TERMS);
  const best = new Map<string, DetailLink>();
  for (const [index, { href, context }] of (await readPageLinks(html, seed, signal)).entries()) {
    if (index % LINKS_PER_TURN === 0) await nextTurn();
    const url = safePublicUrl(href);
    if (!url || url === seed) continue;
    const relevance = relevanceOf(new URL(url), context, terms);
    if (relevance > (best.get(url)?.relevance ?? 0)) best.set(url, { url, anchorText: context, relevance });
  }
  return [...best.values()]
    .sort((a, b) => b.relevance - a.relevance || a.url.localeCompare(b.url))
    .slice(0, MAX_PUBLIC_WEB_LINKS_PER_SEED);
}
