import { searchTerms } from './words.ts';

/** Up to this many words, a row must hold all of them. */
const MOST_REQUIRED_WORDS = 5;

/** A full-text expression for rows that hold all words of the query, or any of them if it has many. */
export function buildFtsQuery(query: string): string {
  const phrases = toPhrases(query);
  return phrases.join(phrases.length > MOST_REQUIRED_WORDS ? ' OR ' : ' ');
}

/** A full-text expression for rows that hold any word of the query. */
export const buildFtsQueryOr = (query: string): string => toPhrases(query).join(' OR ');

/** In quotes, so that no word is read as syntax. */
function toPhrases(query: string): string[] {
  const words = query.split(/\s+/).map((piece) => piece.replaceAll('"', '').toLowerCase());
  return searchTerms(words.filter((word) => word.length > 1)).map((word) => `"${word}"`);
}
