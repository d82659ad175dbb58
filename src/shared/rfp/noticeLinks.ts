/** Which address counts as a notice of its issuer, and which one an opportunity shows. */

const AGGREGATOR_DOMAINS = ['highergov.com', 'bidnetdirect.com', 'starbridge.ai'];
const OFFICIAL_HOST = /\.(?:gov|mil|edu)$|(?:^|\.)c[io]\.[a-z\d-]+\.ca\.us$/;
const PORTAL_PAGE = /\/(?:login|signin|search|opportunities|bids|notices|procurement|solicitations)\/?$/i;
const TRACKING_PARAMETER = /^(?:utm_|fbclid$|gclid$)/i;
const NAMED_HOST = /^[a-z\d.-]+\.[a-z]{2,}$/;
const LOCAL_HOST = /\.(?:localhost|local|internal|test|invalid)$/;
const GATE_SEGMENT = /^(?:login|signin|sign-in|search)$/;
const LIST_SEGMENT = /^(?:bids?|rfps|rfqs|solicitations?|opportunities|procurement|purchasing|notices)$/;
const NOTICE_PARAMETER = /^(?:id|bid|bidid|notice|noticeid|solicitation|project|projectid)$/i;
const MARKDOWN_LINK = /\[[^\]\r\n]*\]\((https:\/\/[^\s)]+)\)/g;
const MAX_CLOCK_SKEW_MS = 60_000;

/** How long a fetched page, and what was concluded from it, counts as checked. */
export const RFP_VERIFICATION_MS = 86_400_000;
export const RFP_VERIFY_TOOL = 'rfp_verify';

export interface PublicRfpLink {
  url: string | null;
  kind: 'issuer' | 'original_unverified' | 'unavailable';
}

export const isOnDomain = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => host === domain || host.endsWith(`.${domain}`));

const isOnPublicHost = ({ hostname, username, password }: URL): boolean =>
  !username && !password && NAMED_HOST.test(hostname) && !LOCAL_HOST.test(hostname);

/** Where a notice was listed or quoted from. Any page will do, but none in its reader's own network. */
export function publicListingUrl(value: unknown): string | null {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  return url && /^https?:$/.test(url.protocol) && isOnPublicHost(url) ? url.href : null;
}

/** A page, other than the start page, of a named host; without its fragment. */
function securePage(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.port || url.pathname === '/' || !isOnPublicHost(url)) return null;
  url.hash = '';
  return url;
}

export function officialNoticeUrl(value: unknown): string | null {
  const url = securePage(value);
  if (!url || !OFFICIAL_HOST.test(url.hostname) || PORTAL_PAGE.test(url.pathname)) return null;
  const kept = new URLSearchParams([...url.searchParams].filter(([name]) => !TRACKING_PARAMETER.test(name)));
  kept.sort();
  url.search = kept.toString();
  return url.href;
}

/** The page of one notice, on whatever host: no sign-in, search or list. */
export function originalRfpLocator(value: unknown): string | null {
  const url = securePage(value);
  if (!url) return null;
  const segments = url.pathname.toLowerCase().split('/').filter(Boolean);
  if (segments.some((segment) => GATE_SEGMENT.test(segment))) return null;
  const namesNotice = [...url.searchParams.keys()].some((name) => NOTICE_PARAMETER.test(name));
  return LIST_SEGMENT.test(segments.at(-1) ?? '') && !namesNotice ? null : url.href;
}

function showable(value: unknown): string | null {
  const url = originalRfpLocator(value);
  return url && !isOnDomain(new URL(url).hostname, AGGREGATOR_DOMAINS) ? url : null;
}

export function publicRfpLink(links: {
  officialUrl?: unknown;
  sourceUrl?: unknown;
  url?: unknown;
}): PublicRfpLink {
  const issuer = showable(links.officialUrl);
  if (issuer) return { url: issuer, kind: 'issuer' };
  const url = showable(links.sourceUrl) ?? showable(links.url);
  return { url, kind: url ? 'original_unverified' : 'unavailable' };
}

/** An address on another host is the issuer's when a page of the issuer, just fetched, links to it. */
export function verifiedNoticeUrl(
  value: unknown,
  evidence: readonly { sourceTool: string; url: string | null; fetchedAt: string; content: string }[],
  now: number = Date.now(),
): string | null {
  const official = officialNoticeUrl(value);
  if (official) return official;
  const address = securePage(value)?.href;
  if (!address) return null;
  const isProven = evidence.some(({ sourceTool, url, fetchedAt, content }) => {
    const age = now - Date.parse(fetchedAt);
    const isFresh = age <= RFP_VERIFICATION_MS && age >= -MAX_CLOCK_SKEW_MS;
    if (sourceTool !== RFP_VERIFY_TOOL || !officialNoticeUrl(url) || !isFresh) return false;
    return content.matchAll(MARKDOWN_LINK).some(([, link]) => securePage(link)?.href === address);
  });
  return isProven ? address : null;
}
