import { withoutControlCharacters } from '#shared/email/withoutControlCharacters.ts';

const LISTED_IDS = 20;

/** By character code, so that an order does not depend on the machine's language. */
export const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

/** Also without control characters, which a stranger's text could use to begin a line of its own. */
export const oneLine = (text: string): string => withoutControlCharacters(text).replace(/\s+/g, ' ').trim();

/** One line of at most `max` characters, cut between words where that loses little. */
export function clipLine(text: string, max: number): string {
  const line = oneLine(text);
  if (line.length <= max) return line;
  const blank = line.lastIndexOf(' ', max - 1);
  const kept = line.slice(0, blank > max * 0.7 ? blank : max - 1);
  return `${kept.replace(/[\uD800-\uDBFF]$/, '')}…`;
}

export function listIds(ids: readonly string[]): string {
  const listed = ids.slice(0, LISTED_IDS).join(', ');
  return ids.length > LISTED_IDS ? `${listed} and ${ids.length - LISTED_IDS} more` : listed;
}
