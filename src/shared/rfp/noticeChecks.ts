/** What can be told about a notice without a model. */
import { textOf } from '../isRecord.ts';
import type { RfpAssessmentResult } from './assessments.ts';
import { DEFAULT_RFP_THRESHOLD, PUBLIC_WEB_SOURCE } from './scans.ts';

type Fields = Record<string, unknown>;

/** A product fit must be above it: 70% of the most that it can get. */
export const RFP_PRODUCT_GATE = 28;

/**
 * One of these reasons is enough to keep a notice from being shown, however high its points.
 * 'notice_evidence_missing' is absent because it blocks only notices from the public web, which
 * `provisionalRfpMatch` checks by itself.
 */
const NEVER_PROVISIONAL = new Set([
  'ambiguous_identity',
  'conflicting_existing_opportunities',
  'owner_exclusion',
  'ineligible',
  'source_notice_excluded',
  'information_request_only',
  'notice_not_open',
  'deadline_passed',
  'weak_product_fit',
  'primary_scope_review',
  'main_deliverable_unclear',
  'product_fit_unquoted',
  'not_a_bid',
]);

/**
 * The ban and the kind of work must stand on one line, at most 100 characters apart, as in "We do
 * not bid on paving".
 */
const EXCLUDES_CONSTRUCTION =
  /\b(?:do not|don['’]t|never|no-go|exclude|not bid)\b.{0,100}\b(?:construction|electrical contracting|paving)\b/i;
const CIVIL_WORK =
  /\b(?:mast arms?|roadway reconstruction|(?:road|bridge) construction|paving|civil works?)\b/i;
const SIGNAL_WORK = /\b(?:signal modernization|traffic signal installation)\b/i;
const BUILDING = /\b(?:installation|mast arms?|construction)\b/i;
const SIGNAL_UPGRADE = /\b(?:traffic|its|intersection)\s+signal\s+upgrades?\b/i;
const SUPPLY = /\b(?:supply|equipment|software)\b/i;
/**
 * Tested against the type, not the title: a type that names a bid outweighs a title that sounds
 * like an event.
 */
const BID_TYPE = /\b(?:solicitation|rfp|rfq|ifb|invitation for bid|request for (?:proposals?|quot\w*))\b/i;
const EVENT_TITLE =
  /\b(?:expo|exposition|(?:industry|disruptor) day|conference|webinar|symposium|summit|showcase|open house|vendor (?:day|fair|outreach)|networking event|trade show)\b/i;
const MONTHS = 'january february march april may june july august september october november december'.split(
  ' ',
);
/**
 * A clock time must end in UTC or GMT. Otherwise the whole pattern fails, the text passes through
 * `asIso` unchanged, and `ISO_DATE` then refuses it.
 */
const WRITTEN_DATE = /^([A-Za-z]+) (\d{1,2}),? (\d{4})(?:,? (\d{1,2}):(\d\d)(?::(\d\d))? (?:UTC|GMT))?$/;
const ISO_DATE = /^(\d{4}-\d\d-\d\d)(T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d))?$/;

const text = (value: unknown) => textOf(value) ?? '';

/** A good match that may be shown although some of its details are unconfirmed. */
export function provisionalRfpMatch(input: {
  result: Pick<RfpAssessmentResult, 'status' | 'productPoints' | 'discoveryFit' | 'reasons'>;
  fields: Fields;
  threshold?: number | undefined;
}): boolean {
  // Missing points count as 0 and a missing fit as -1, so a notice without a fit fails even at a
  // threshold of 0. The gate is strict: 28 points fail, 29 pass.
  const { result, fields, threshold = DEFAULT_RFP_THRESHOLD } = input;
  return (
    result.status === 'needs_review' &&
    (result.productPoints ?? 0) > RFP_PRODUCT_GATE &&
    (result.discoveryFit ?? -1) >= threshold &&
    !result.reasons.some((reason) => NEVER_PROVISIONAL.has(reason)) &&
    [fields.sourceId, fields.externalId, fields.title, fields.url].every(textOf) &&
    !(fields.sourceId === PUBLIC_WEB_SOURCE && result.reasons.includes('notice_evidence_missing'))
  );
}

/**
 * Nothing is flagged unless the owner's policy rules such work out. "Traffic signal upgrade" is
 * flagged by its title, but "Traffic signal upgrade equipment" is not, because it reads as a
 * supply. "Signal modernization" needs a word of building in its title or summary.
 */
export function primaryConstructionScopeReview(fields: Fields, ownerPolicy: string): boolean {
  if (!EXCLUDES_CONSTRUCTION.test(ownerPolicy)) return false;
  const title = text(fields.title);
  return (
    CIVIL_WORK.test(title) ||
    (SIGNAL_WORK.test(title) && BUILDING.test(`${title} ${text(fields.summary)}`)) ||
    (SIGNAL_UPGRADE.test(title) && !SUPPLY.test(title))
  );
}

/**
 * The title must begin with the term, so one that mentions an RFI later is not caught. The summary
 * needs both the verb and the bracketed "(RFI)".
 */
export const informationRequestOnly = (fields: Fields): boolean =>
  /^(?:rfi|request for information)\b/i.test(text(fields.title)) ||
  /\b(?:issuing|released|publishing|seeking responses? to)\s+(?:an?\s+)?request for information\s*\(rfi\)/i.test(
    text(fields.summary),
  );

export function nonBidNotice(fields: { type?: unknown; title?: unknown }): boolean {
  const type = text(fields.type);
  // Comes first, so it holds even where the type also names a solicitation.
  if (/\bspecial notice\b/i.test(type)) return true;
  return !BID_TYPE.test(type) && EVENT_TITLE.test(text(fields.title));
}

/**
 * The default turns seconds that were not written into "00".
 */
const twoDigits = (value: string | number = 0) => String(value).padStart(2, '0');

/**
 * An unknown month has index -1 and becomes month "00": "Mar 5, 2026" gives "2026-00-05", which
 * `parseDeadline` then rejects as no real day.
 */
function asIso(value: string): string {
  const [, name, day, year, hours, minutes, seconds] = WRITTEN_DATE.exec(value) ?? [];
  if (!name) return value;
  const date = `${year}-${twoDigits(MONTHS.indexOf(name.toLowerCase()) + 1)}-${twoDigits(day)}`;
  return hours ? `${date}T${twoDigits(hours)}:${minutes}:${twoDigits(seconds)}Z` : date;
}

/** A day, or an instant in UTC. Nothing is guessed: a time without a zone gives null. */
export function parseDeadline(value: unknown): string | null {
  const [whole, day, time] = ISO_DATE.exec(asIso(text(value))) ?? [];
  // The day must survive a round trip. "2026-02-30" is either invalid or rolls over into March,
  // and both give null.
  if (!whole || !day || new Date(day).toJSON()?.slice(0, 10) !== day) return null;
  // A lone day stays a day, so that no midnight is implied. An impossible hour such as 25:00 makes
  // `toJSON` give null.
  return time ? new Date(whole).toJSON() : day;
}
