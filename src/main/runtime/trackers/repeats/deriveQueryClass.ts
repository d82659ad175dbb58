import { isRecord, textOf } from '#shared/isRecord.ts';

/** The arguments that may hold what a call searches for, in the order in which they are looked at. */
const QUERY_FIELDS = [
  'query',
  'q',
  'search',
  'searchQuery',
  'search_query',
  'searchTerm',
  'search_term',
  'keywords',
  'keyword',
  'term',
  'question',
];

const STOPWORDS: ReadonlySet<string> = new Set(
  (
    'about after all and any are been before but can did does for from get has have her his how into its ' +
    'like list more most near new not now off our out over per some than that the their them then there ' +
    'these they this those was were what when where which who why will with you your'
  ).split(' '),
);

/** What a call searches for: its words in order, each once. Undefined for a call that searches for nothing. */
export function deriveQueryClass(_tool: string, input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  const query = QUERY_FIELDS.map((field) => textOf(input[field])).find((text) => text !== undefined);
  const words = (query ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s]/gu, ' ')
    .split(/\s+/)
    .filter((word) => word.length >= 3 && !STOPWORDS.has(word));
  return [...new Set(words)].toSorted().join(' ') || undefined;
}
