/** Passages that a judgment can cite. None is stored: the same evidence is always cut alike, under the same ids. */
import { createHash } from 'node:crypto';
import { textOf } from '#shared/isRecord.ts';
import { RFP_VERIFY_TOOL, type RfpEvidence } from '#shared/rfp/index.ts';
import { lettersOf } from '../../sources/segments.ts';

/**
 * Goes into each span id. Changing it changes all ids, and stored judgments that cite the old ones
 * no longer find their passages.
 */
const RFP_EVIDENCE_SEGMENT_VERSION = 'spans-v1';
/**
 * Only pages from these tools can prove identity, status or deadline in checkCitations.
 */
const RFP_NOTICE_EVIDENCE_TOOLS = new Set([RFP_VERIFY_TOOL, 'fetch_web']);
/**
 * A smaller maxChars is raised to this.
 */
const MIN_WINDOW_CHARS = 80;
const NOTICE_WORD =
  /\b(?:deadline|(?:due|closing|response) date|eligib\w*|set[- ]aside|solicitation|open until|no restrictions|award|cancell?ed)\b/i;

type Cuttable = Pick<RfpEvidence, 'id' | 'content' | 'contentHash' | 'sourceTool'>;

/**
 * start and end are offsets into the document's content, end exclusive. The text is that slice
 * untrimmed, so citations can widen it by its offsets.
 */
export interface RfpEvidenceSpan {
  id: string;
  evidenceId: string;
  contentHash: string;
  segmentVersion: string;
  start: number;
  end: number;
  text: string;
  role: 'fetched_notice' | 'discovery';
}

export const roleOf = ({ sourceTool }: Pick<Cuttable, 'sourceTool'>): RfpEvidenceSpan['role'] =>
  RFP_NOTICE_EVIDENCE_TOOLS.has(sourceTool) ? 'fetched_notice' : 'discovery';

/**
 * Ends a span after the last break in the window, unless that break comes before 55% of it. With a
 * window of 900, a last space at 700 ends the span at 701, but one at 300 is below 495 and the cut
 * falls at 900, perhaps inside a word. The slice reaches two characters further so that a
 * two-character mark starting right at the window is still seen.
 */
function endOfSpan(content: string, start: number, window: number): number {
  const end = start + window;
  if (end >= content.length) return content.length;
  const text = content.slice(start, end + 2);
  const gap = Math.max(...['\n', '. ', '; ', ' '].map((mark) => text.lastIndexOf(mark, window)));
  return gap >= Math.floor(window * 0.55) ? start + gap + 1 : end;
}

/**
 * Spans of a document adjoin without overlap, since each starts where the last ended. Blank ones
 * are skipped but still advance the position. Ids depend on the cut, so a span made with another
 * maxChars is generally not found by findEvidenceSpan, which cuts at the default.
 */
function* cutSpans(evidence: readonly Cuttable[], maxChars = 900): Generator<RfpEvidenceSpan> {
  const segmentVersion = RFP_EVIDENCE_SEGMENT_VERSION;
  for (const item of evidence) {
    const { id: evidenceId, content, contentHash } = item;
    for (let start = 0, end = 0; start < content.length; start = end) {
      end = endOfSpan(content, start, Math.max(MIN_WINDOW_CHARS, maxChars));
      const text = content.slice(start, end);
      if (!text.trim()) continue;
      // The NUL keeps neighbouring parts apart: 1 and 23 do not read like 12 and 3.
      const name = [evidenceId, contentHash, segmentVersion, start, end].join('\0');
      const id = `span:${createHash('sha256').update(name).digest('hex')}`;
      yield { id, evidenceId, contentHash, segmentVersion, start, end, text, role: roleOf(item) };
    }
  }
}

export const buildRfpEvidenceSpans = (
  evidence: readonly Cuttable[],
  maxChars?: number,
): RfpEvidenceSpan[] => [...cutSpans(evidence, maxChars)];

/** Cuts no further than the span that is asked for. */
export const findEvidenceSpan = (evidence: readonly Cuttable[], spanId?: string | null) =>
  cutSpans(evidence).find(({ id }) => id === spanId);

/** Without the texts of a listing that another document repeats. The listing's own facts and fetched pages always stay. */
function withoutRepetitions(evidence: readonly Cuttable[]): Cuttable[] {
  // Of two documents with equal letters, the earlier one stays.
  const letters = evidence.map(({ content }) => lettersOf(content));
  return evidence.filter((item, at) => {
    const own = letters[at] ?? '';
    const isRepeated = letters.some(
      (other, place) => place !== at && other.includes(own) && (other.length > own.length || place < at),
    );
    return at === 0 || roleOf(item) === 'fetched_notice' || !isRepeated;
  });
}

/** The most telling spans that fit into a request, in the order of their documents, the listing's facts among them. */
export function selectEvidenceSpans(evidence: readonly Cuttable[], products: string, maxChars = 8000) {
  const all = buildRfpEvidenceSpans(withoutRepetitions(evidence));
  // Words under four characters are dropped: "HVAC and duct repair" gives hvac, duct and repair.
  const terms = [...new Set(products.toLowerCase().match(/[a-z\d]{4,}/g))];
  // A span with two terms and a notice word scores 5 * 2 + 8 = 18. The very last span gets 2 more.
  const scored = all.map((span, at) => {
    const text = span.text.toLowerCase();
    const ofPlace = at === 0 ? Infinity : at === all.length - 1 ? 2 : 0;
    const ofTerms = 5 * terms.filter((term) => text.includes(term)).length;
    return { span, score: ofTerms + (NOTICE_WORD.test(text) ? 8 : 0) + ofPlace };
  });
  const omitted = new Set<RfpEvidenceSpan>();
  let room = maxChars;
  // A span that is too long for the room left is omitted, but a shorter one further down may still
  // fit: with 800 left, 900 characters are passed over and 600 taken. The sort reorders only the
  // scores, so filtering "all" restores document order.
  for (const { span } of scored.sort((a, b) => b.score - a.score)) {
    if (span.text.length <= room) room -= span.text.length;
    else omitted.add(span);
  }
  return {
    spans: all.filter((span) => !omitted.has(span)),
    omittedSpanCount: omitted.size,
    omittedCharacterCount: [...omitted].reduce((sum, { text }) => sum + text.length, 0),
  };
}

/**
 * An empty list becomes an empty text and loses its line, while the number 0 becomes "0" and keeps
 * it.
 */
function written(value: unknown): string | undefined {
  if (Array.isArray(value)) return value.flatMap((item) => textOf(item) ?? []).join(', ');
  return typeof value === 'number' ? String(value) : textOf(value);
}

/** A candidate's listing, as a text that can be cited. */
export function sourceRecordText(fields: Record<string, unknown>): string {
  // Labels and their order are part of the hashed content, so an edit here changes the listing's
  // evidence id. withoutListedFacts also relies on the form: a capital, a short label, a colon and
  // a space.
  const lines = Object.entries({
    Title: fields.title,
    Agency: fields.agency,
    'Notice type': fields.type,
    'Solicitation number': fields.solicitationNumber,
    Posted: fields.postedDate,
    'Response deadline (as listed)': fields.responseDeadline,
    'Set-aside': fields.setAside,
    NAICS: fields.naicsCodes,
    'Place of performance': fields.locations,
    'Estimated value': fields.estimatedValue,
    Link: textOf(fields.sourceUrl) ?? fields.url,
  }).flatMap(([label, value]) => (written(value) ? `${label}: ${written(value)}` : []));
  const summary = textOf(fields.summary);
  return [...lines, ...(summary ? ['', summary] : [])].join('\n');
}

/** A listing's own words without the facts above them; any other passage as it is. */
export const withoutListedFacts = (passage: string): string =>
  passage.replace(/^(?:[A-Z][^:\n]{2,32}: .*\n)+\n(?=\S)/, '');
