import { isRecord } from '#shared/isRecord.ts';
import { unwrapToolOutput } from './unwrapToolOutput.ts';

export interface SearchHit {
  title?: string;
  url?: string;
  snippet?: string;
}

/** Reads the results that some search tools write as text: a title, an address and a line of content each. */
const parseDetailedResultsText = (text: string): SearchHit[] =>
  text
    .replace(/^Detailed Results:\s*/i, '')
    .trim()
    .split(/\n(?=Title:\s)/i)
    .flatMap((block) => {
      const part = (pattern: RegExp) => pattern.exec(block.trim())?.[1]?.trim() || undefined;
      const hit = {
        title: part(/^Title:\s*(.*)$/im),
        url: part(/^URL:\s*(\S+)/im),
        snippet: part(/^Content:\s*(.*)$/im),
      };
      return hit.title || hit.url || hit.snippet ? [hit] : [];
    });

const textIn = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/** What a search found; null for a result that is no list of hits. */
export function extractSearchHits(result: unknown): SearchHit[] | null {
  const output = unwrapToolOutput(result);
  const found = isRecord(output) ? (output.hits ?? output.results) : undefined;
  const hits =
    typeof output === 'string'
      ? parseDetailedResultsText(output)
      : (Array.isArray(found) ? found : []).filter(isRecord).map(({ title, url, snippet, content }) => ({
          title: textIn(title),
          url: textIn(url),
          snippet: textIn(snippet) ?? textIn(content),
        }));
  return hits.length > 0 ? hits : null;
}

/** Hits as rows of a table. */
export const hitsToTableRows = (hits: SearchHit[]): Record<string, unknown>[] =>
  hits.map(({ title, url, snippet }, index) => ({
    '#': index + 1,
    Title: title ?? '—',
    URL: url ?? '—',
    Summary: snippet ?? '—',
  }));
