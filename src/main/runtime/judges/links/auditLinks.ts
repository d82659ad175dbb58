import { findUrls, isMadeUpRecord, isStrippableUrl, normalizeUrl, stripUrl } from '#main/tools/index.ts';

const MIN_IDENTIFIER_CHARS = 8;

/** Numbers of notices, orders and the like that an address carries. */
export function urlIdentifiers(url: string): string[] {
  const parsed = URL.parse(url);
  const text = parsed ? [parsed.pathname, parsed.search, parsed.hash].join(' ') : url;
  return text.split(/[^\w-]+/).filter((token) => token.length >= MIN_IDENTIFIER_CHARS && /\d/.test(token));
}

/**
 * The links of an answer that look made up: they lead to records of sites that tools have read or named, but no tool
 * gave them, and no text names what they lead to. `toldTexts` are not of a tool, such as the owner's words.
 */
export function auditUntraceableIdentifiers(
  answer: string,
  traceableUrls: Iterable<string>,
  traceableTexts: readonly string[] = [],
  toldTexts: readonly string[] = [],
): { untraceable: string[] } {
  const known = new Set(Array.from(traceableUrls, normalizeUrl));
  const read = [...known, ...traceableTexts];
  const isNamed = (identifier: string) => traceableTexts.some((text) => text.includes(identifier));
  const untraceable = [...findUrls(answer)].filter(
    (url) => !known.has(url) && isMadeUpRecord(url, read, toldTexts) && !urlIdentifiers(url).some(isNamed),
  );
  return { untraceable };
}

export interface StrippedAnswer {
  content: string;
  stripped: string[];
  /** No longer in the answer, or nothing that a reader could follow. */
  skipped: string[];
}

export function stripUntraceableUrls(answer: string, untraceable: readonly string[]): StrippedAnswer {
  const result: StrippedAnswer = { content: answer, stripped: [], skipped: [] };
  for (const url of untraceable) {
    const content = isStrippableUrl(url) ? stripUrl(result.content, url) : result.content;
    result[content === result.content ? 'skipped' : 'stripped'].push(url);
    result.content = content;
  }
  return result;
}
