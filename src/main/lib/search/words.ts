/** Say nothing about what a text is about. */
const STOPWORDS: ReadonlySet<string> = new Set(
  (
    'a about an and any are as at be been but by can could did do does for from had has have he her him ' +
    'his how i if in into is it its just me my no not now of on or our out please she should so some than ' +
    'that the their them then there these they this those to up us was we were what when where which who ' +
    'why will with would you your'
  ).split(' '),
);

export const isStopword = (word: string): boolean => STOPWORDS.has(word);

/** The words of a text in lower case, each once, in the order in which they first stand. */
export const distinctWords = (text: string): Set<string> =>
  new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu));

/** Whole documents get pasted as a question, and the time that a search takes grows faster than they do. */
const MOST_TERMS = 200;

/** The words to search for: those that say something, or all of them where none does. */
export function searchTerms(words: Iterable<string>): string[] {
  const all = [...new Set(words)];
  const contentWords = all.filter((word) => !STOPWORDS.has(word));
  return (contentWords.length > 0 ? contentWords : all).slice(0, MOST_TERMS);
}

/** How much two texts have in common: the words in both of them, as a share of all their words. */
export function jaccardSimilarity(textA: string, textB: string): number {
  const a = distinctWords(textA);
  const b = distinctWords(textB);
  if (a.size === 0 && b.size === 0) return 1;
  const common = a.intersection(b).size;
  return common / (a.size + b.size - common);
}

/** The share of the query's words that stand anywhere in the texts, also inside of other words. */
export const keywordScore = (query: string, texts: readonly string[]): number => keywordScorer(query)(texts);

/** Does for many texts and one query what `keywordScore` does for one. */
export function keywordScorer(query: string): (texts: readonly string[]) => number {
  const terms = searchTerms(distinctWords(query));
  if (terms.length === 0) return () => 0;
  return (texts) => {
    const lowerCase = texts.map((text) => text.toLowerCase());
    const matched = terms.filter((term) => lowerCase.some((text) => text.includes(term)));
    return matched.length / terms.length;
  };
}

/** "reply" and "replies", "save" and "saved" are one word here; "post" and "PostgreSQL" are two. */
const MOST_ENDING = 3;

function isSameWord(one: string, other: string): boolean {
  if (one === other || `${one}s` === other || `${other}s` === one) return true;
  const most = Math.min(one.length, other.length);
  let common = 0;
  while (common < most && one[common] === other[common]) common++;
  return common >= 4 && Math.max(one.length, other.length) - common <= MOST_ENDING;
}

/**
 * How much of a query each text holds, from 0 to 1. A word that stands in most of the texts tells little of any one of
 * them, and counts for as little.
 */
export function rareWordScores(query: string, texts: readonly string[]): number[] {
  const wordsOf = texts.map((text) => [...distinctWords(text.replaceAll(/(?<=\p{Ll})(?=\p{Lu})/gu, ' '))]);
  const terms = searchTerms(distinctWords(query)).map((term) => {
    const holds = wordsOf.map((words) => words.some((word) => isSameWord(term, word)));
    const weight = Math.log((texts.length + 1) / (holds.filter(Boolean).length + 0.5));
    return { holds, weight };
  });
  const whole = terms.reduce((sum, { weight }) => sum + weight, 0);
  return texts.map((_, index) =>
    terms.reduce((sum, { holds, weight }) => (holds[index] ? sum + weight / whole : sum), 0),
  );
}
