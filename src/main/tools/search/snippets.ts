import { keywordScore } from '#main/lib/index.ts';

export const SNIPPET_LEN = 240;
const CHARS_BEFORE_MATCH = 60;

/** The words of a query that say something, in lower case. */
export function queryTokens(query: string): string[] {
  const words = new Set(query.toLowerCase().match(/[\p{L}\p{N}]+/gu));
  return [...words].filter((word) => keywordScore(query, [word]) > 0);
}

/** The part of a text where the first of the words stands. */
export function snippetAround(text: string, tokens: readonly string[]): string {
  const lowerCase = text.toLowerCase();
  const positions = tokens.map((token) => lowerCase.indexOf(token)).filter((position) => position >= 0);
  if (positions.length === 0) return text.slice(0, SNIPPET_LEN).trim();
  const start = Math.max(0, Math.min(...positions) - CHARS_BEFORE_MATCH);
  const end = start + SNIPPET_LEN;
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim()}${end < text.length ? '…' : ''}`;
}
