const RECENCY =
  /\b(recently|latest|currently|newly|as of now|this (week|month|quarter|year)|just (announced|released|launched|published))\b/i;
const DATE =
  /\b((19|20)\d{2}|\d{1,2}[./]\d{1,2}\b|(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.? \d|\d{1,2}\.? (jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec))/i;
const MAX_EXCERPT_CHARS = 200;

/** The first sentence that says something is new and not as of when. */
export function detectUndatedRecencyClaim(content: string): string | null {
  const sentences = content.split(/(?<=[.!?])\s+|\n+/);
  const claim = sentences.find((sentence) => RECENCY.test(sentence) && !DATE.test(sentence));
  return claim?.trim().slice(0, MAX_EXCERPT_CHARS) ?? null;
}
