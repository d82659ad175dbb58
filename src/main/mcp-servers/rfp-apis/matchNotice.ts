import { decodeHTML } from 'entities';
import { SHORTEST_KEYWORD, type Notice, type RfpSource, type Search } from './source.ts';

export const plainText = (html: string): string =>
  decodeHTML(html.replaceAll(/<\/?[a-z][^<>]*>/gi, ' '))
    .replaceAll(/[^\S\n]+/g, ' ')
    .trim();

const wordsOf = (text: string) =>
  ` ${text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()} `;

/** "roof" finds "roofing", but "it" does not find "item", nor "art" "department". */
function mentions(words: string, phrase: string): boolean {
  const sought = wordsOf(phrase);
  return words.includes(phrase.length < SHORTEST_KEYWORD ? sought : sought.trimEnd());
}

/** A date that is not given is within all bounds. */
const isWithin = (date: string | null | undefined, from?: string, until?: string): boolean =>
  !date || (date.slice(0, 10) >= (from ?? '') && date.slice(0, 10) <= (until ?? '9999'));

/** Every filter of a search, since each service lacks some and none says so. */
export function matchNotice(
  { record, text, state }: Notice,
  search: Search,
  { traits = {} }: RfpSource,
): boolean {
  const words = wordsOf(`${record.title} ${record.agency ?? ''} ${plainText(text)}`);
  const [only = '', ...more] = search.words;
  // The service may have found a single word in a part of the notice that it does not hand out.
  const wasSearched = !traits.lacksKeywords && more.length === 0 && only.length >= SHORTEST_KEYWORD;
  const hasCode = (code: string) => record.naicsCodes?.some((own) => own.startsWith(code));
  return (
    (wasSearched || search.words.every((word) => mentions(words, word))) &&
    !search.negativeKeywords.some((phrase) => mentions(words, phrase)) &&
    isWithin(record.responseDeadline, search.dueAfter, search.dueBefore) &&
    (traits.ignoresPostedDates || isWithin(record.postedDate, search.postedSince, search.postedUntil)) &&
    (!search.state || !state || state.toUpperCase() === search.state) &&
    (!traits.hasNaicsCodes || search.naics.length === 0 || search.naics.some(hasCode))
  );
}
