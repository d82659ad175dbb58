/** Chooses the few records that a model will read. The same records always give the same choice. */
import { createHash } from 'node:crypto';
import { isOnDomain } from '#shared/rfp/index.ts';
import { isClosedNotice, rankRecord, type RankedRecord, type ScreenedRecord } from './rankRecord.ts';

const MANAGED_SLED_DEEP_REVIEW_LIMIT = 40;
const PUBLIC_WEB_DEEP_REVIEW_LIMIT = 12;
const MAX_WEB_AUDITS = 3;

/**
 * Matches whole words in any letter case, so "forbid" does not count as "bid". The test runs over
 * title, summary and URL together, so a path such as "/bids/" is enough.
 */
const PROCUREMENT_TERMS =
  /\b(?:rf[pqi]s?|ifb|itb|solicitations?|procurement|purchasing|bids?|tenders?|requests? for (?:proposals?|quot\w+|qualifications)|contract opportunit\w+)\b/i;
const PORTAL_DOMAINS = `sam.gov bonfirehub.com opengov.com planetbids.com bidnetdirect.com demandstar.com
  publicpurchase.com ionwave.net bidsync.com bidexpress.com questcdn.com vendorregistry.com`.split(/\s+/);
/**
 * Looks for a whole label of the host name with a dot after it, so "bids." at the front of a host
 * counts and "mybids." does not.
 */
const PORTAL_LABEL = /(?:^|\.)(?:procurement|purchasing|bids?)\./;
const PORTAL_SEGMENT = /\/(?:procurement|purchasing|bids?|rfps?|rfqs?|solicitations?|notices?)\//;
/**
 * The folder is singular and something must follow it: "/bid/123" is a notice, while "/bids/123"
 * and a bare "/bid/" are not.
 */
const NOTICE_PATH = /\/(?:notice|solicitation|bid|rfp|rfq|opportunity)\/[^/]/;
/**
 * A digit has to follow the word closely. "Bid No. 17", "RFP-2024-01" and "RFP2024" match, but
 * "RFP for 3 vans" does not, because a space parts the letters from the digit.
 */
const NUMBERED_TITLE =
  /\b(?:solicitation|notice|bid|rfp|rfq)(?:[-_ ]?(?:no\.?|number|#)|\b|(?=[_\d]))[-_ ]*[a-z-]*\d/i;
/**
 * Matches the root of a site, or a path that ends in the folder itself. "/bids/" is a listing and
 * "/bids/roof-repair" is not.
 */
const LISTING_PATH =
  /^\/?$|\/(?:procurement|purchasing|bids?|rfps?|rfqs?|solicitations?|opportunities|notices)\/?$/;
const INFORMATIONAL_PATH =
  /\/(?:blog|wiki|reviews?|recipes|restaurants?|attractions|glossary|definitions?|dictionary|training|editorial|journal|magazine)(?:\/|$)/;

type Lane = 'exact' | 'ranked' | 'uncertain' | 'diversity' | 'audit';
type PageType =
  | 'specific opportunity'
  | 'possible opportunity'
  | 'routing/index page'
  | 'informational/noise';

interface ScreeningDecision {
  score: number;
  selected: boolean;
  lane: Lane | 'deferred';
  reasons: string[];
  /** Of a page of the public web. */
  pageType?: PageType;
}

export interface ScreeningResult<Item> {
  selectedRecords: Item[];
  /** By `sourceId:externalId`, the best first. */
  decisions: Map<string, ScreeningDecision>;
  screenedCount: number;
  selectedCount: number;
  deferredCount: number;
  auditSelectedCount: number;
}

/**
 * Leaves one entry for each key, which the lanes below rely on because they count and look up by
 * key.
 */
function rankAll<Item extends ScreenedRecord>(
  records: readonly Item[],
  products: string,
): RankedRecord<Item>[] {
  const best = new Map<string, RankedRecord<Item>>();
  for (const [ordinal, record] of records.entries()) {
    const ranked = rankRecord(record, products, ordinal);
    // The missing score is -1, so a first record with a score of 0 still gets in. On a tie the
    // earlier record stays, which keeps the outcome tied to the input order.
    if (ranked.score > (best.get(ranked.key)?.score ?? -1)) best.set(ranked.key, ranked);
  }
  return [...best.values()];
}

/**
 * An exact match goes before any score. Input order breaks the remaining ties, so the order is
 * fully determined.
 */
const byFit = (a: RankedRecord, b: RankedRecord) =>
  Number(b.exact) - Number(a.exact) || b.score - a.score || a.ordinal - b.ordinal;

/**
 * Sorting by a digest of the key gives an order that has nothing to do with score or input
 * position, yet is the same on every run. A random draw would break the promise that the same
 * records give the same choice.
 */
const inAuditOrder = <Ranked extends RankedRecord>(all: Ranked[]): Ranked[] =>
  all
    .map((ranked) => ({ ranked, digest: createHash('sha256').update(ranked.key).digest('hex') }))
    .sort((a, b) => (a.digest < b.digest ? -1 : 1))
    .map(({ ranked }) => ranked);

/**
 * The selected records come out in the order of `ordered`, not in the order in which the lanes
 * were filled. Each key in `lanes` must also be in `ordered`, or the deferred count would be
 * wrong.
 */
function resultOf<Item extends ScreenedRecord>(
  ordered: (RankedRecord<Item> & { pageType?: PageType })[],
  lanes: Map<string, Lane>,
): ScreeningResult<Item> {
  const decisions = new Map<string, ScreeningDecision>();
  for (const { key, score, reasons, pageType } of ordered) {
    const lane = lanes.get(key) ?? 'deferred';
    // Spreading an undefined `pageType` adds nothing, so managed records carry no such field at
    // all.
    decisions.set(key, { score, selected: lanes.has(key), lane, reasons, ...(pageType && { pageType }) });
  }
  return {
    selectedRecords: ordered.filter(({ key }) => lanes.has(key)).map(({ record }) => record),
    decisions,
    screenedCount: ordered.length,
    selectedCount: lanes.size,
    deferredCount: ordered.length - lanes.size,
    auditSelectedCount: [...lanes.values()].filter((lane) => lane === 'audit').length,
  };
}

export function screenManagedSledRecords<Item extends ScreenedRecord>(
  records: readonly Item[],
  products: string,
  limit = MANAGED_SLED_DEEP_REVIEW_LIMIT,
): ScreeningResult<Item> {
  const ordered = rankAll(records, products).sort(byFit);
  // The sample is 8% of the limit, rounded down and held between 1 and 5: a limit of 40 gives 3, a
  // limit of 10 gives 1 and a limit of 100 gives 5.
  const sample = Math.min(5, Math.max(1, Math.floor(limit * 0.08)));
  const lanes = new Map<string, Lane>();
  const agencies = new Set<string>();
  // `room` is counted from what is already chosen, and the overall limit caps it. A zero or
  // negative room adds nothing. The lane that first takes a record keeps it, and a closed notice
  // is passed over in every lane, even when it is an exact match.
  const fill = (lane: Lane, room: number, fits: (ranked: RankedRecord) => boolean, from = ordered) => {
    const full = Math.min(limit, lanes.size + room);
    for (const ranked of from) {
      if (lanes.size >= full) return;
      if (lanes.has(ranked.key) || isClosedNotice(ranked.record) || !fits(ranked)) continue;
      lanes.set(ranked.key, lane);
      // The agency is noted as soon as a record is taken, so the diversity lane takes at most one
      // record from each agency not yet seen.
      agencies.add(ranked.agency);
    }
  };
  // Exact matches may use up the whole limit, and then the later lanes stay empty.
  fill('exact', limit, ({ exact }) => exact);
  // Keeps three samples free for the lanes that follow. With a limit of 40 and 10 exact matches,
  // 40 - 9 - 10 leaves 21 places; with 35 exact matches the room is -4 and this lane takes none.
  fill('ranked', limit - 3 * sample - lanes.size, ({ uncertain, score }) => !uncertain && score > 0);
  fill('uncertain', sample, ({ uncertain }) => uncertain);
  fill('diversity', sample, ({ agency }) => !agencies.has(agency));
  // Takes open records whatever their score, in digest order, so that low-ranked ones are read now
  // and then too.
  fill('audit', sample, () => true, inAuditOrder(ordered));
  // The places that no lane has taken go to the next best.
  fill('ranked', limit, ({ score }) => score > 0);
  return resultOf(ordered, lanes);
}

function classifyPage<Item extends ScreenedRecord>(ranked: RankedRecord<Item>) {
  const { title, summary, url, solicitationNumber } = ranked.record;
  // `URL.parse` gives null for an address it can't read instead of throwing, so such a page goes
  // on with an empty host and path.
  const address = URL.parse(url ?? '');
  const [host, path] = [address?.hostname ?? '', address?.pathname.toLowerCase() ?? ''];
  const hasLanguage = PROCUREMENT_TERMS.test([title, summary, url].join(' '));
  const isPortal = isOnDomain(host, PORTAL_DOMAINS) || PORTAL_LABEL.test(host) || PORTAL_SEGMENT.test(path);
  const isPublic = /\.(?:gov|us|edu)$/.test(host);
  const isBuyer = isPortal || isPublic;
  const isNotice =
    Boolean(solicitationNumber?.trim()) || NOTICE_PATH.test(path) || NUMBERED_TITLE.test(title);

  let pageType: PageType = 'informational/noise';
  // A notice needs a second sign, either procurement language or a buyer's host. This case comes
  // first, so a numbered notice under "/blog/" still counts as a specific opportunity.
  if (isNotice && (hasLanguage || isBuyer)) pageType = 'specific opportunity';
  else if (hasLanguage && !INFORMATIONAL_PATH.test(path)) {
    // A listing path makes an index page only on a buyer's site. Elsewhere the same path falls
    // through to the next case, where it needs a score of 20 or more.
    if (LISTING_PATH.test(path) && isBuyer) pageType = 'routing/index page';
    else if (isBuyer || ranked.score >= 20) pageType = 'possible opportunity';
  }
  // This is a new array, so the reasons added later during screening don't change the one that
  // came from `rankRecord`.
  const reasons = [
    ...ranked.reasons,
    ...(hasLanguage ? ['procurement language'] : []),
    ...(isPortal ? ['known procurement portal'] : []),
    ...(isPublic ? ['public-sector host'] : []),
    `public page type: ${pageType}`,
  ];
  return { ...ranked, reasons, pageType, hasLanguage, isBuyer };
}

/** Lists, articles and noise are told apart from notices, and never assessed. */
export function screenPublicWebRfpRecords<Item extends ScreenedRecord>(
  records: readonly Item[],
  products: string,
  limit = PUBLIC_WEB_DEEP_REVIEW_LIMIT,
): ScreeningResult<Item> {
  // Procurement language outweighs all else here, then a buyer's host. Even an exact match comes
  // after a page that has language when it has none itself.
  const pages = rankAll(records, products)
    .map(classifyPage)
    .sort(
      (a, b) =>
        Number(b.hasLanguage) - Number(a.hasLanguage) || Number(b.isBuyer) - Number(a.isBuyer) || byFit(a, b),
    );
  const strong = pages.filter(
    ({ pageType, score, isBuyer }) =>
      pageType === 'specific opportunity' || (pageType === 'possible opportunity' && (score > 0 || isBuyer)),
  );
  // Takes the first strong pages in the order above. If there are fewer than the limit, the free
  // places are not given to index pages or noise.
  const lanes = new Map<string, Lane>(
    strong.slice(0, limit).map(({ key, exact }) => [key, exact ? 'exact' : 'ranked']),
  );
  const left = pages.filter(({ key, pageType }) => pageType === 'possible opportunity' && !lanes.has(key));
  for (const page of inAuditOrder(left).slice(0, Math.min(MAX_WEB_AUDITS, limit - lanes.size))) {
    lanes.set(page.key, 'audit');
    page.reasons.push('procurement audit sample');
  }
  for (const page of pages)
    if (!lanes.has(page.key) && !page.hasLanguage) page.reasons.push('no procurement intent');
  return resultOf(pages, lanes);
}
