/** The texts that can stand for a solicitation, each as a source to cite. */
import {
  cut,
  markedSegments,
  SOURCE_CHARS,
  sourceOf,
  sourceOfText,
  type Segment,
  type SolicitationSource,
} from '../../sources/segments.ts';
import type { ProposalRequest } from '../request.ts';

/**
 * Passed along for text without markers; marked text goes to sourceOf, which takes no such limit.
 */
const INLINE_CHARS = 50_000;

/**
 * Joins the request's own text and the owner's answer into one source, the request's text first.
 * Null means that nothing but blanks was given.
 */
export function sourceFromInline(
  { solicitation, requestId }: ProposalRequest,
  answer = '',
): SolicitationSource | null {
  const text = [solicitation.inlineText, answer].filter(Boolean).join('\n\n').trim();
  if (!text) return null;
  const marked = markedSegments(text);
  const url = solicitation.url ?? `inline:${requestId}`;
  // Text that carries markers keeps them as its segments and counts as complete. Other text is
  // left to sourceOfText.
  return marked.length > 0 ? sourceOf(url, marked, text.length, true) : sourceOfText(url, text, INLINE_CHARS);
}

/** The solicitation itself comes first, so that a cut takes the forms. */
function documentRank(fileName: string): number {
  // The first match wins, so the order of the tests matters: "RFP 12 Amendment 1.pdf" also matches
  // the next pattern, but gets 1 here. "Pricing form.xlsx" gets 3, and a name that matches
  // nothing, such as "Attachment A.pdf", gets 2.
  if (/amend|addend|q&a|question/i.test(fileName)) return 1;
  if (/rf[pqi]|solicitation|statement|scope|sow|pws/i.test(fileName)) return 0;
  return /form|wage|pric|terms|clause/i.test(fileName) ? 3 : 2;
}

export function documentsSource(
  { solicitation, opportunityId }: ProposalRequest,
  documents: readonly { fileName: string; text: string; truncated: boolean }[],
): SolicitationSource | null {
  // The sort works on a copy and is stable, so documents of equal rank keep the order in which
  // they were given.
  const readable = documents
    .filter(({ text }) => text.trim())
    .toSorted((a, b) => documentRank(a.fileName) - documentRank(b.fileName));
  if (readable.length === 0) return null;
  let total = 0;
  const segments = readable.flatMap(({ fileName, text }, index) => {
    const whole = `File: ${fileName}\n${text.trim()}`;
    // With a limit of 100 and three texts of 80, the first has 100 left, the second 20 and the
    // third none. Without the zero, the third would be sliced to -60, which counts from the end
    // and would let text through.
    const left = Math.max(0, SOURCE_CHARS - total);
    // Adds the full length, not what was kept, since the total must pass the limit for the source
    // to count as incomplete.
    total += whole.length;
    return cut(whole.slice(0, left), `doc${index + 1}-`);
  });
  const complete = total <= SOURCE_CHARS && !readable.some(({ truncated }) => truncated);
  return sourceOf(solicitation.url ?? `highergov:${opportunityId}`, segments, total, complete);
}

/**
 * buyersWords strips this line together with the newline after it, so a heading put in front of a
 * text must be this very constant.
 */
const LISTING = 'Listing description (from the data provider, not the solicitation itself):';
const FOUND = 'Also in this notice when it was found (where the two differ, the text above holds):';
const OWNER_NOTE = 'owner-note';

/** What may demand something of a bidder: neither our own remarks nor the owner's. */
export const buyersWords = ({ segments }: SolicitationSource): string =>
  segments
    .filter(({ value }) => value !== OWNER_NOTE)
    .map(({ text }) => text.replace(`${LISTING}\n`, '').replace(`${FOUND}\n`, ''))
    .join('\n');

/**
 * Marked incomplete however short it is, because a provider's description doesn't stand for the
 * whole solicitation.
 */
export function listingSource(
  { solicitation, opportunityId }: ProposalRequest,
  description: string,
): SolicitationSource {
  const text = `${LISTING}\n${description}`;
  const segments = cut(text.slice(0, SOURCE_CHARS), 'listing-');
  return sourceOf(solicitation.url ?? `listing:${opportunityId}`, segments, text.length, false);
}

export function withStoredNotice(source: SolicitationSource, stored: string): SolicitationSource {
  if (!stored) return source;
  const text = `${FOUND}\n${stored}`;
  // What the source already holds has priority; the stored notice gets the room that remains,
  // possibly none.
  const room = Math.max(0, SOURCE_CHARS - source.content.length);
  const segments = [...source.segments, ...cut(text.slice(0, room), 'found-')];
  const isWhole = source.complete && text.length <= room;
  return sourceOf(source.url, segments, source.totalCharacters + text.length, isWhole);
}

/**
 * The note is added in full and doesn't change whether the source is complete. Its segment value
 * is what keeps it out of buyersWords.
 */
export function withOwnerNote(source: SolicitationSource, note: string): SolicitationSource {
  if (!note) return source;
  const text = `Note from the company's owner (not part of the solicitation):\n${note}`;
  const segments: Segment[] = [...source.segments, { kind: 'text_segment', value: OWNER_NOTE, text }];
  return sourceOf(source.url, segments, source.totalCharacters + text.length, source.complete);
}
