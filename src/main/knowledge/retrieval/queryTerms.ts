import { isStopword } from '#main/lib/index.ts';
import {
  CALENDAR_WORDS,
  CHATTER,
  IRREGULAR_FORMS,
  LETTER_WORDS,
  LIGHT_WORDS,
  RELATED_WORDS,
} from './vocabulary.ts';

/** Of a long message both ends are read: the request stands above or below what was pasted. */
const END_CHARS = 2000;
const MAX_TERMS = 24;
/** A long message says enough in its own words. */
const MAX_TERMS_WITH_RELATED = 12;
/** A shorter stem begins too many other words: "car" would find "card". */
const MIN_PREFIX_CHARS = 5;

/** One thing that a question is about. */
export interface Term {
  word: string;
  /** A name or a number points at one thing; a light word at almost nothing. A year counts beside another word only. */
  role: 'name' | 'word' | 'year' | 'light';
  /** Its capital may only be that of the sentence. */
  mayBeName: boolean;
  /** Full-text expression for the word in all its forms. */
  forms: string;
  /** Other words for the same thing. */
  related: string[];
}

/** Numbers with their separators and what ticket and invoice numbers begin with, else runs of letters and digits. */
const WORD = /\p{Lu}{1,5}(?:-\d+)*-\d{3,}(?![\p{L}\p{N}])|\d+(?:[.,]\d+)+|[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu;

/** What a text asks about. Empty for small talk. */
export function queryTerms(query: string): Term[] {
  const text =
    query.length > 2 * END_CHARS ? `${query.slice(0, END_CHARS)}\n${query.slice(-END_CHARS)}` : query;
  const hasCase = /\p{Ll}/u.test(text);
  const byStem = new Map<string, Term>();
  for (const { 0: written, index } of text.matchAll(WORD)) {
    const word = written.toLowerCase();
    const opensSentence = /(?:^|[.!?:\n])[\s"'“(*-]*$/.test(text.slice(Math.max(0, index - 8), index));
    const hasCapital = hasCase && !opensSentence && /^\p{Lu}/u.test(written);
    const isName = /\d/.test(word)
      ? word.length > 2 && !isCommonNumber(word)
      : hasCapital && !CALENDAR_WORDS.has(word.replace(/s$/, ''));
    if (isStopword(word) || /^[a-z]$/.test(word) || (CHATTER.has(word) && !isName)) continue;
    const stem = stemOf(word);
    const isLight = LIGHT_STEMS.has(stem) || SMALL_NUMBER.test(word);
    if (byStem.has(stem) && !isName) continue;
    const role = isLight ? 'light' : YEAR.test(word) ? 'year' : isName ? 'name' : 'word';
    byStem.set(stem, {
      word,
      role,
      mayBeName: !isLight && opensSentence && /^\p{Lu}/u.test(written),
      forms: formsOf(word),
      related: PREFIXED_NUMBER.test(word) ? [word.replace(PREFIXED_NUMBER, '')] : relatedTo(stem),
    });
  }
  const terms = [...byStem.values()];
  if (terms.every(({ role }) => role === 'light')) return [];
  // Whoever names nothing but a year means that year.
  if (terms.every(({ role }) => role === 'light' || role === 'year'))
    return terms.map((term) => (term.role === 'year' ? { ...term, role: 'name' } : term));
  if (terms.length <= MAX_TERMS_WITH_RELATED) return terms;
  return mostTelling(terms).map((term) => ({ ...term, related: [] }));
}

/** The opening and the close, and of the rest the names. */
function mostTelling(terms: Term[]): Term[] {
  const ends = [...terms.slice(0, MAX_TERMS / 3), ...terms.slice(-MAX_TERMS / 4)];
  const ranked = new Set([...ends, ...terms.filter(({ role }) => role === 'name'), ...terms]);
  return [...ranked].slice(0, MAX_TERMS);
}

/** It is the same for "price", "prices" and "pricing", and for "deliver" and "deliveries". */
export function stemOf(word: string): string {
  if (!/^[a-z]+$/.test(word)) return word;
  const singular = word.replace(/(?<=..)ies$/, 'y').replace(/(?<=..[^siu])s$/, '');
  const bare = singular
    .replace(/(?<=..)ied$/, 'y')
    .replace(/(?<=[aeiouy].*)(?<=...)(?:ing|(?<!e)ed)$/, '')
    .replace(/(?<=^owe)d$/, '');
  // "shipping", but not "billing" or "staffed".
  const single = bare === singular ? bare : bare.replace(/(?<=..)([bdgmnprt])\1$/, '$1');
  return single
    .replace(/(?<=.{5})(?:ation|ance|ment|ier|er)$/, '')
    .replace(/(?<=.{5})y$|(?<=.{4})e$|(?<=x)e$/, '');
}

/** Worked out once: every word of a question is compared with all of them. */
const withStems = (groups: readonly (readonly string[])[]) =>
  groups.map((words) => words.map((word) => ({ word, stem: stemOf(word) })));
const irregularGroups = withStems(IRREGULAR_FORMS);
const relatedGroups = withStems(RELATED_WORDS);

/** Ticket "R-1040" has nothing to do with a price of $1,040, while "INV-1040" may be invoice 1040. */
const PREFIXED_NUMBER = /^\p{Ll}+-(?=\d)/u;

const SMALL_NUMBER = /^\d{1,2}$/;
const YEAR = /^(?:19|20)\d\d$/;

/** A year, a round sum or a small number stands in many texts that have nothing else in common. */
export const isCommonNumber = (word: string): boolean =>
  /^(?:\d{1,3}|\d+00)$/.test(withoutSeparators(word)) || YEAR.test(word);

const withoutSeparators = (number: string): string =>
  number.replace(/\.00$/, '').replaceAll(/,(?=\d{3})/g, '');

/** "wrote" and "shorter" say no more than "write" and "short", and "three" no more than "3". */
const LIGHT_FORMS = [
  ...LIGHT_WORDS,
  ...IRREGULAR_FORMS.filter((forms) =>
    forms.some((form) => LIGHT_WORDS.has(form) || SMALL_NUMBER.test(form)),
  ).flat(),
];
const LIGHT_STEMS: ReadonlySet<string> = new Set(LIGHT_FORMS.map(stemOf));

/** Two texts that share only these are about different things. */
export const WORDS_OF_ANY_LETTER: readonly string[] = [
  ...CHATTER,
  ...CALENDAR_WORDS,
  ...LIGHT_FORMS,
  ...LETTER_WORDS,
];

/** In quotes, so that no word is read as syntax. */
const phrase = (text: string): string => `"${text}"`;

/** The full-text index keeps words as they are written, so the question has to name every form. */
export function formsOf(word: string): string {
  if (/\d/.test(word)) return [...new Set(numberForms(word))].map(phrase).join(' OR ');
  const stem = stemOf(word);
  const irregular = irregularForms(stem);
  const others = irregular.flatMap(({ word: form, stem: root }) =>
    /\d/.test(form) ? [form] : inflections(root),
  );
  const isPrefix = stem.length >= MIN_PREFIX_CHARS;
  const forms = new Set([word, ...others, ...(isPrefix ? [] : inflections(stem))]);
  return [...(isPrefix ? [`${phrase(stem)}*`] : []), ...[...forms].map(phrase)].join(' OR ');
}

function inflections(stem: string): string[] {
  const root = stem.replace(/e$/, '');
  // "car" is not "care", while "pric" is "price".
  const withE = stem.length > 3 || stem.endsWith('e');
  const doubled = /[^aeiou][aeiou][bdgmnprt]$/.test(stem) ? stem + stem.slice(-1) : undefined;
  return [
    stem,
    `${stem}s`,
    ...(withE ? [`${root}e`, `${root}es`] : []),
    ...(withE || !doubled ? [`${root}ed`, `${root}ing`] : []),
    ...(doubled ? [`${doubled}ed`, `${doubled}ing`] : []),
    ...(stem.endsWith('x') ? [`${stem}es`] : []),
    ...(/[^aeiou]y$/.test(stem) ? [`${stem.slice(0, -1)}ies`, `${stem.slice(0, -1)}ied`] : []),
  ];
}

/** "4860" is also written "4,860", and "5mm" also "5 mm". The index reads any separator as a blank. */
function numberForms(word: string): string[] {
  const plain = withoutSeparators(word);
  const grouped = plain.replace(/^\d{4,}/, (digits) => digits.replaceAll(/\B(?=(?:\d{3})+$)/g, ','));
  const spaced = word.replaceAll(/(?<=\d)(?=\p{L})|(?<=\p{L})(?=\d)/gu, ' ');
  return [
    word,
    plain,
    grouped,
    spaced,
    word.replace(PREFIXED_NUMBER, (prefix) => prefix.slice(0, -1)),
    ...(IRREGULAR_FORMS.find((forms) => forms.includes(word)) ?? []),
  ];
}

const irregularForms = (stem: string) =>
  irregularGroups.find((forms) => forms.some((form) => form.stem === stem)) ?? [];

function relatedTo(stem: string): string[] {
  const stems = new Set([stem, ...irregularForms(stem).map((form) => form.stem)]);
  return relatedGroups
    .filter((group) => group.some((related) => stems.has(related.stem)))
    .flat()
    .flatMap((related) => (stems.has(related.stem) ? [] : related.word));
}
