/** Operators that pin one item, where others describe a kind. */
const INSTANCE_OPERATORS: ReadonlySet<string> = new Set(
  'id rfc822msgid msgid message_id messageid thread thread_id threadid url doi'.split(' '),
);
/**
 * Matches whole words, short or full, so that "March" in a request is not taken for a name.
 */
const MONTHS =
  /^(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)$/i;
const STOPWORDS: ReadonlySet<string> = new Set(
  `the and not for with from about any all our are was has have that this these those what which who when where how
  why new news latest today yesterday please find show tell monday tuesday wednesday thursday friday saturday sunday`.split(
    /\s+/,
  ),
);
/**
 * The key stops at a hyphen here, and the value is either a quoted phrase or everything up to the
 * next space.
 */
const OPERATOR = /\b([a-z]\w*):("[^"]*"|\S+)/gi;
const HYPHENATED_OPERATOR = /\b([a-z][\w-]*):("[^"]*"|\S+)/gi;
const OWNERS_SHARE = 0.6;

const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean);
/**
 * Sorting makes the result independent of the order in which a turn happened to search.
 */
const distinctSorted = (texts: readonly string[]) => [...new Set(texts)].toSorted();

/**
 * Words under three letters do not count. With two of three long words in the request the share is
 * 0.67 and the phrase is the owner's; with one of two it is 0.5 and is not. A phrase without long
 * words is never the owner's.
 */
function isOwnersPhrase(words: readonly string[], ask: string): boolean {
  const asked = new Set(ask.toLowerCase().match(/[a-z]{3,}/g));
  const long = words.map((word) => word.toLowerCase()).filter(({ length }) => length >= 3);
  return long.length > 0 && long.filter((word) => asked.has(word)).length / long.length >= OWNERS_SHARE;
}

/** The signs that a query is about one particular item. */
export function instanceMarkers(query: string, ask = ''): string[] {
  const markers = [...query.matchAll(OPERATOR)]
    .map(([, key = '']) => key.toLowerCase())
    .filter((key) => INSTANCE_OPERATORS.has(key))
    .map((key) => `${key}:`);
  if (/\bh:[\da-f]{8,}\b/i.test(query)) markers.push('hashed-value');
  if (/\b(?:[\da-f]{16}|\d{10,})\b/i.test(query)) markers.push('item-id');
  for (const { 1: phrase = '', index } of query.matchAll(/"([^"]*)"/g)) {
    const words = wordsOf(phrase).filter((word) => /\p{L}/u.test(word));
    // Words without a letter, such as a year, are left out before this, so "Report 2024" still
    // counts as a name.
    const isName = phrase.length >= 3 && words.length > 0 && words.every((word) => /^\p{Lu}/u.test(word));
    // A quote straight after an operator, as in subject:"Weekly Report", is that operator's value
    // and names no item by itself.
    const isValue = /(?:^|[\s(-])[a-z]\w*:$/.test(query.slice(0, index).trimEnd());
    if (isName && !isValue && !isOwnersPhrase(words, ask)) markers.push(`quoted-name:${phrase.slice(0, 24)}`);
  }
  return [...new Set(markers)];
}

/** The proper names that the searches are about. A capital at the start of a sentence proves nothing. */
export function entityTokens(ask: string, queries: readonly string[]): string[] {
  // A word is free when its capital cannot come from its place: it is neither the first word nor
  // preceded by closing punctuation.
  const inAsk = wordsOf(ask).map((token, at, all) => ({
    token,
    isFree: at > 0 && !/[.!?:;]$/.test(all[at - 1] ?? ''),
    inQuery: false,
  }));
  const inQueries = queries.flatMap((query) =>
    wordsOf(query.replaceAll(/\b[a-z]\w*:\S+/gi, ' ')).map((token, at) => ({
      token,
      isFree: at > 0,
      inQuery: true,
    })),
  );
  const seen = [...inAsk, ...inQueries]
    .map(({ token, ...where }) => ({ ...where, word: token.replaceAll(/[^a-z]/gi, '') }))
    .filter(({ word }) => word.length >= 3 && !MONTHS.test(word) && !STOPWORDS.has(word.toLowerCase()));
  // A name must be capitalised wherever it occurs, be free at least once and occur in a query. For
  // "Check Berlin rents" with the query "Berlin rents", only "berlin" is left: "rents" has no
  // capital and "Check" is in no query.
  return [...Map.groupBy(seen, ({ word }) => word.toLowerCase())]
    .filter(
      ([, uses]) =>
        uses.every(({ word }) => /^[A-Z]/.test(word)) &&
        uses.some(({ isFree }) => isFree) &&
        uses.some(({ inQuery }) => inQuery),
    )
    .map(([word]) => word)
    .toSorted();
}

/** The queries' operators, made comparable: a week and a month are the same window. */
export function operatorTokens(queries: readonly string[]): string[] {
  const operators = queries.flatMap((query) => [...query.toLowerCase().matchAll(HYPHENATED_OPERATOR)]);
  return distinctSorted(
    operators.flatMap(([, key = '', value = '']) => {
      // A value that starts with two slashes is the rest of a web address, whose scheme looks like
      // an operator.
      if (INSTANCE_OPERATORS.has(key) || value.startsWith('//')) return [];
      // A value that starts with a digit is dropped, so newer_than:7d and newer_than:1m both
      // become newer_than, while has:attachment becomes has_attachment.
      return /^\d/.test(value) ? key : `${key}_${value.replaceAll(/[^\w.@-]/g, '')}`;
    }),
  );
}

interface Signed {
  archetype: string;
  ask?: string;
  ops: readonly { type: string; tool?: { name: string }; queries: readonly string[] }[];
}

/** The same for two turns that asked for the same job. */
export function computeSignature({ archetype, ask = '', ops }: Signed): string {
  // Steps without a tool are added by the projection itself and tell nothing about the sources.
  const ofType = (wanted: string) => ops.filter(({ type, tool }) => type === wanted && tool);
  const searches = ofType('search_records');
  const sources = searches.length > 0 ? searches : ofType('fetch_records');
  const queries = sources.flatMap((op) => op.queries);
  const tools = distinctSorted(sources.flatMap(({ tool }) => tool?.name ?? []));
  // Empty parts keep their place between the bars, as in "monitoring_watcher|web_search||berlin"
  // for a search without operators.
  return [archetype, tools.join(), operatorTokens(queries).join(), entityTokens(ask, queries).join()].join(
    '|',
  );
}
