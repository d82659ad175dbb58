/** How an opportunity reads, wherever it is shown or sent. */
import { textOf } from '../isRecord.ts';
import { publicRfpLink, type PublicRfpLink } from './noticeLinks.ts';

type Payload = Record<string, unknown>;

const ACRONYMS = new Set(
  `US USA DOD DOT DHS DOE DOJ DLA EPA FAA FBI FEMA FHWA GSA HHS HUD NASA NIH NOAA NPS TSA USACE USAF USDA USPS
  VA CBP CDC IRS NAVFAC NAVSEA NAVAIR NAVSUP ISD USD MTA NYC DC IT R&D II III`.split(/\s+/),
);
const SMALL_WORDS = new Set(['of', 'and', 'the', 'for', 'in', 'on', 'at', 'to']);
const OFFICE_CODE = /^[A-Z]*\d[A-Z\d]*\b/;
const INVERTED = /^(.+),\s*([^,]*\bOF(?: THE)?)$/i;
const GENERIC_WORDS = new Set(
  `request requests for of to a an the proposal proposals quote quotes quotation qualifications information
  invitation bid bids solicitation notice public legal rfp rfq rfi ifb itb untitled document opportunity details
  detail no number pdf`.split(/\s+/),
);
const LABELLED_TITLE =
  /\b(?:Solicitation(?: (?:Title|Name))?|Bid Title|Project(?: (?:Title|Name))?|Title) ?[:–-]? ([^.|]+?)(?=[.|]|\b(?:Solicitation Type|Bid Number|Due|Closing|Description|Phone|Posted|From)\b|$)/gi;

export function recase(text: string): string {
  return text
    .toLowerCase()
    .replace(/[\p{L}'&]+/gu, (word, at: number) => {
      if (ACRONYMS.has(word.toUpperCase())) return word.toUpperCase();
      return at > 0 && SMALL_WORDS.has(word) ? word : word.charAt(0).toUpperCase() + word.slice(1);
    })
    .replace(/\bMgt\b/g, 'Management')
    .replace(/\bAdmin\b/g, 'Administration');
}

/** Federal sources write "INTERIOR, DEPARTMENT OF THE.NATIONAL PARK SERVICE.140P2026". */
export function displayAgency(value: unknown): string | undefined {
  const agency = textOf(value);
  if (!agency) return undefined;
  const isShouting = agency === agency.toUpperCase() && /[A-Z]{3}/.test(agency);
  if (!isShouting && !/[A-Z]\.[A-Z\d]/.test(agency)) return agency;
  const [department, office] = agency
    // The stops of this abbreviation part nothing.
    .replace(/\bU\.S\.(?=\s)/g, 'US')
    .split('.')
    .map((part) => part.trim())
    .filter((part) => part && !OFFICE_CODE.test(part))
    .map((part) => recase(part.replace(INVERTED, '$2 $1')));
  if (!department) return agency;
  return office && office !== department ? `${office}, ${department}` : department;
}

/** It names the kind of document, perhaps with a number, and not what is wanted. */
const isGeneric = (title: string): boolean =>
  (title.toLowerCase().match(/[\p{L}\d]+/gu) ?? []).every(
    (word) => GENERIC_WORDS.has(word) || /\d/.test(word),
  );

export function specificRfpTitle(title: string, extraTexts: readonly unknown[]): string {
  if (!isGeneric(title)) return title;
  for (const extra of extraTexts) {
    const flat = (textOf(extra) ?? '').replace(/[*#_`>]+/g, ' ').replace(/\s+/g, ' ');
    for (const [, found = ''] of flat.matchAll(LABELLED_TITLE)) {
      const named = found.replace(/[\s,;:–-]+$/, '').trim();
      const isUsable = named.length >= 8 && named.length <= 160 && !/^(?:type|number)\b/i.test(named);
      if (isUsable && !isGeneric(named)) return named;
    }
  }
  return title;
}

interface Displayed {
  title: string;
  agency: string | null;
  url: string | null;
  payload: Payload | null;
}

export type PresentedOpportunity<Row> = Omit<Row, keyof Displayed> &
  Omit<Displayed, 'payload'> & {
    payload: Payload & { url: string | null; sourceLinkKind: PublicRfpLink['kind'] };
  };

/** The payload's link is replaced too, so that no reader falls back on an address that the rules refused. */
export function presentRfpOpportunity<Row extends Displayed>(row: Row): PresentedOpportunity<Row> {
  const payload = row.payload ?? {};
  const { officialUrl, sourceUrl } = payload;
  const { url, kind } = publicRfpLink({ officialUrl, sourceUrl, url: row.url ?? payload.url });
  return {
    ...row,
    title: specificRfpTitle(row.title, [payload.summary]),
    agency: displayAgency(row.agency) ?? displayAgency(payload.agency) ?? null,
    url,
    payload: { ...payload, url, sourceLinkKind: kind },
  };
}

/** The deadline that the notice confirms, else the one that a listing reports. */
export function opportunityDeadline(row: { responseDeadline: string | null; payload: Payload | null }): {
  date: string | null;
  source: 'notice' | 'listing' | null;
} {
  const isDate = (text: string) => !Number.isNaN(Date.parse(text));
  if (row.responseDeadline && isDate(row.responseDeadline))
    return { date: row.responseDeadline, source: 'notice' };
  const reported = textOf(row.payload?.reportedResponseDeadline) ?? '';
  return /^\d{4}-\d\d-\d\d/.test(reported) && isDate(reported)
    ? { date: reported, source: 'listing' }
    : { date: null, source: null };
}

/** The figure that it was published with. What only the company's own facts give stands in where there is none. */
export const opportunityFit = (row: {
  groundedFit: number | null;
  matchScore: number | null;
}): number | null => row.matchScore ?? row.groundedFit;
