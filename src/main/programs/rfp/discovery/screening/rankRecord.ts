/** A cheap guess, by words alone, at how well a record fits what the owner sells. */

type Text = string | null | undefined;

export interface ScreenedRecord {
  sourceId: string;
  externalId: string;
  title: string;
  summary?: Text;
  agency?: Text;
  type?: Text;
  solicitationNumber?: Text;
  url?: Text;
  sourceUrl?: Text;
}

export interface RankedRecord<Item extends ScreenedRecord = ScreenedRecord> {
  record: Item;
  ordinal: number;
  key: string;
  score: number;
  exact: boolean;
  uncertain: boolean;
  agency: string;
  reasons: string[];
}

/**
 * Marks where a profile turns from what is sold to what is not wanted; rankRecord reads only the
 * text before the first such cue.
 */
const EXCLUSIONS_BEGIN = /\b(?:we\s+do\s+not|we\s+don['’]t|do\s+not|never\s+bid|no-go|exclude)\b/i;
const PROCUREMENT_SIGNAL = /\b(?:rfp|rfq|ifb|solicitation|procurement|bid|contract opportunity|notice)\b/i;
const STOP_WORDS = new Set(
  `and the for with from our are that this all any its into sell sells provide provides offer offers company
  service services product products solution solutions focus search also such including`.split(/\s+/),
);
const MAX_PROFILE_TERMS = 8;
const MAX_TERMS_NAMED = 5;

const CLOSED_TYPE = /\b(?:awards?|awarded|closed|cancell?ed|justification)\b/i;

/** Nobody can bid on it any more, whatever it asks for. */
export const isClosedNotice = ({ type }: { type?: unknown }): boolean =>
  typeof type === 'string' && CLOSED_TYPE.test(type);

/**
 * Keeps runs of letters and digits, joined by single spaces: "Roof-Repair, HVAC" becomes "roof
 * repair hvac". Missing text gives an empty string.
 */
const normalize = (text: Text): string => (text?.toLowerCase().match(/[\p{L}\d]+/gu) ?? []).join(' ');

/** Without a plural's ending, so that "roofs" finds "roof". */
export const tokensOf = (text: Text): Set<string> =>
  new Set(
    normalize(text)
      .split(' ')
      .filter((word) => word.length >= 3 && !STOP_WORDS.has(word))
      .map((word) => word.replace(/(?<=...)(?<![siu])s$/, '')),
  );

export const recordKey = ({ sourceId, externalId }: Pick<ScreenedRecord, 'sourceId' | 'externalId'>) =>
  `${sourceId}:${externalId}`;

/**
 * Scores title and summary against the profile's words and sets apart the records that words alone
 * cannot settle.
 */
export function rankRecord<Item extends ScreenedRecord>(
  record: Item,
  profile: string,
  ordinal: number,
): RankedRecord<Item> {
  // Text after the first exclusion cue would otherwise count in favour of a record. If the profile
  // opens with such a cue nothing is left before it, and the whole text is used.
  const positive = profile.split(EXCLUSIONS_BEGIN)[0]?.trim() || profile;
  // A phrase needs at least two words and six characters, so a single common word cannot earn the
  // exact bonus.
  const phrases = positive
    .split(/[\n,;.]+/)
    .map(normalize)
    .filter((phrase) => phrase.includes(' ') && phrase.length >= 6);
  // Both sides pass through tokensOf and so lose plural endings alike, while words such as "glass"
  // and "status" keep their s.
  const terms = tokensOf(positive);
  const titleTokens = tokensOf(record.title);
  const summaryTokens = tokensOf(record.summary);
  const titleHits = [...terms].filter((term) => titleTokens.has(term));
  const summaryHits = [...terms].filter((term) => summaryTokens.has(term));
  const texts = [record.title, record.summary].map(normalize);
  const exact = phrases.some((phrase) => texts.some((text) => text.includes(phrase)));

  const isProcurement = PROCUREMENT_SIGNAL.test([record.title, record.summary, record.type].join(' '));
  // Too little text for a fair score: an agency is named, with either a solicitation number or a
  // title of at most two terms beside a procurement word.
  const isSparse = Boolean(
    record.agency?.trim() && (record.solicitationNumber?.trim() || (titleTokens.size <= 2 && isProcurement)),
  );
  // At most eight terms are expected to hit, so a long profile is not penalised; the minimum of
  // one avoids dividing by zero.
  const depth = Math.min(Math.max(terms.size, 1), MAX_PROFILE_TERMS);
  // With 20 profile terms the depth is 8, so three title hits give 40 * 3 / 8 = 15 points. Hits
  // beyond the depth add nothing, which keeps the total within 100.
  const points = (max: number, hits: string[]) => Math.round((max * Math.min(hits.length, depth)) / depth);
  const score = (exact ? 45 : 0) + points(40, titleHits) + points(15, summaryHits);

  const reasons = exact ? ['exact product phrase'] : [];
  if (titleHits.length > 0) reasons.push(`title terms: ${titleHits.slice(0, MAX_TERMS_NAMED).join(', ')}`);
  if (summaryHits.length > 0)
    reasons.push(`summary terms: ${summaryHits.slice(0, MAX_TERMS_NAMED).join(', ')}`);
  if (reasons.length === 0) reasons.push('no lexical product signal');
  if (isSparse && !exact) reasons.push('sparse notice retained for uncertainty review');

  const isFaint = score > 0 && (titleHits.length === 0 || score < 35);
  // An exact phrase or two title hits settle the matter. A single title hit at depth 8 scores 5,
  // which is faint and therefore uncertain; a score of 0 is uncertain only for a sparse notice.
  const uncertain = !exact && titleHits.length < 2 && (isFaint || isSparse);
  const agency = normalize(record.agency) || 'unknown';
  return { record, ordinal, key: recordKey(record), score, exact, uncertain, agency, reasons };
}
