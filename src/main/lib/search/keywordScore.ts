import { distinctWords, searchTerms } from './words.ts';

/** The share of the query's words that stand anywhere in the texts, also inside of other words. */
export const keywordScore = (query: string, texts: readonly string[]): number => keywordScorer(query)(texts);

/** `keywordScore` for many texts and one query. */
export function keywordScorer(query: string): (texts: readonly string[]) => number {
  const terms = searchTerms(distinctWords(query));
  if (terms.length === 0) return () => 0;
  return (texts) => {
    const lowerCase = texts.map((text) => text.toLowerCase());
    const matched = terms.filter((term) => lowerCase.some((text) => text.includes(term)));
    return matched.length / terms.length;
  };
}
