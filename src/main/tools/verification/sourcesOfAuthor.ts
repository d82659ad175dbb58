import { datedFact, describeOwner, factsAbout, renderOrganizationFactsBlock } from '#main/knowledge/index.ts';
import { describeToday } from '#shared/describeToday.ts';
import type { runWorkbench } from '../evidence/runWorkbench.ts';
import { CRITIC_SOURCE_CHAR_CAP, type CriticSource } from './criticCall.ts';
import { otherSources } from './urlsOfContent.ts';
import type { VerificationRequest } from './verify.ts';

/** The critic reads a dozen sources, and some of them must be the pages. */
const MAX_OTHER_SOURCES = 5;
const MAX_REMEMBERED = 8;
/** Before and behind a word that is quoted. */
const PASSAGE_CHARS = 250;
/** Of what was read last. The search through it holds up the rest of the application. */
const MAX_SEARCHED_CHARS = 2_000_000;

/**
 * What the author of a text had before him. Most of it is long and has nothing to do with the text: beside what he
 * read last, only the passages are quoted that hold a name, a figure or an address of the text.
 */
export function sourcesOfAuthor(
  request: VerificationRequest,
  evidence: ReturnType<typeof runWorkbench.listEvidenceContent>,
): CriticSource[] {
  const { wish = '', textsRead = () => [], trace, content: draft } = request;
  const others = otherSources(trace).slice(0, MAX_OTHER_SOURCES);
  const rest = others.map(({ title, content }) => ({
    title,
    content: content.slice(CRITIC_SOURCE_CHAR_CAP),
  }));
  // What a connection answers is filed as evidence as well, once for each of its links.
  const told = others.map(({ content }) => bareText(content));
  const pages = evidence.filter(({ content }) => {
    const text = bareText(content);
    if (told.some((other) => other.includes(text))) return false;
    told.push(text);
    return true;
  });
  const first = [
    { title: "The owner's own words", content: wish },
    { title: 'Known of the owner and the business', content: knownOfOwner(request) },
  ];
  const last = [...others, ...pages, ...rest];
  return [...first, ...passagesFor(draft, [...first, ...last], textsRead()), ...last].filter(
    ({ content }) => content,
  );
}

/** The same for a text and for the JSON that holds it. */
const bareText = (text: string): string => text.replaceAll(/\\[bfnrt"\\]|[^\p{L}\p{N}]/gu, '');

/** What every author is told of the owner before he says a word. */
const knownOfOwner = ({ workspaceId, content, isPrivate }: VerificationRequest): string =>
  [
    describeOwner(workspaceId),
    renderOrganizationFactsBlock(workspaceId),
    ...factsAbout(workspaceId, content, MAX_REMEMBERED, isPrivate).map(datedFact),
  ]
    .filter(Boolean)
    .join('\n');

/** "Mara", "231.50" and "ada@signworks.example" are one word each. */
const WORD = /[\p{L}\p{N}]+(?:[.,:/@_+'’-]+[\p{L}\p{N}]+)*/gu;

/**
 * As it was before it became part of a JSON text, in which "\\nMara" would be another name. "(555) 123-4567" becomes one word:
 * its 555 is no figure.
 */
const plainText = (text: string): string =>
  text
    .replaceAll(/\\+([nrt"])/g, (_, sign) => (sign === '"' ? sign : '\n'))
    .replaceAll(/\((\d{3,5})\)[ \u00A0-]?(?=\d{3})/g, '$1-');

/** "1,850.00", "1.850,00" and "1850" are one figure. */
function meaningOf(word: string): string {
  const figure = Number(word.replaceAll(/[.,'’](?=\d{3}(?!\d))/g, '').replace(',', '.'));
  return Number.isNaN(figure) ? word : `${figure}`;
}

interface Word {
  word: string;
  at: number;
}

/** By their meaning, each where it stands first. */
function wordsOf(text: string): Map<string, Word> {
  const words = new Map<string, Word>();
  for (const { 0: word, index: at } of text.matchAll(WORD)) {
    const meaning = meaningOf(word);
    if (!words.has(meaning)) words.set(meaning, { word, at });
  }
  return words;
}

/** Amounts, dates, times and phone numbers, whatever stands between their digits. */
const DIGITS = /\d+(?:[ \u00A0\u202F.,:'’/-]\d+)*/g;
const SPACED_FIGURE = /(?<![\d.,])\d{1,3}(?:[ \u00A0\u202F]\d{3})+(?:[.,]\d+)?(?!\d)/g;

/** Without the "mailto:" of a link. Looked for from the beginning of a word only: some texts hold whole files. */
const ADDRESS = /(?<![\p{L}\p{N}._+'’-])[\p{L}\p{N}._+'’-]+@[\p{L}\p{N}.-]*[\p{L}\p{N}]/gu;

const joined = (digits: readonly string[]): string => digits.join('').replace(/^0+(?=\d)/, '');

/**
 * Of a draft's addresses and figures those that the texts hold in no other form either. "14.03.2026" may stand there as
 * "2026-03-14" or "March 14", "1 850,00" as "1850.00", "1042" as "INV-1042", "14.30" as "14:30".
 */
function foundNowhere(words: readonly string[], draft: string, read: readonly { text: string }[]): string[] {
  if (words.length === 0) return [];
  const held = new Set<string>();
  for (const { text } of read) {
    for (const [address] of text.matchAll(ADDRESS)) held.add(address.toLowerCase());
    for (const [found] of text.matchAll(DIGITS)) {
      const parts = found.split(/\D/);
      for (const from of parts.keys())
        for (const count of [1, 2, 3]) held.add(joined(parts.slice(from, from + count)));
    }
  }
  const isHeld = (figure: string): boolean => {
    const [address] = figure.match(ADDRESS) ?? [];
    if (address) return held.has(address.toLowerCase());
    const parts = figure.split(/\D/);
    // "2.5" is not held by a 25.
    if ((parts.length === 1 || joined(parts).length > 3) && held.has(joined(parts))) return true;
    // Of a date the month may be a word.
    const isDate = /^\d{1,2}\.\d{1,2}\.\d{2,4}$/.test(figure);
    return (
      isDate && parts.every((part) => Number(part) <= 12 || held.has(joined([part])) || held.has(`20${part}`))
    );
  };
  const spaced = new Set(
    (draft.match(SPACED_FIGURE) ?? []).filter(isHeld).flatMap((figure) => figure.split(/\s/)),
  );
  return words.filter((word) => !spaced.has(word) && !isHeld(word));
}

/** What a chat remembers of earlier results, and what was told of long ones, may end before the figure. */
const IS_CUT = /\[(?:truncated|Shortened)\b/;

/**
 * For each name, figure and address of the draft that the sources lack, the newest passage that holds it. The figures
 * and addresses that none holds are named: for all that a reader of cut sources knows, they could stand in the rest.
 */
function passagesFor(
  draft: string,
  sources: readonly CriticSource[],
  texts: readonly string[],
): CriticSource[] {
  const told = sources.map(({ content }) => plainText(content?.slice(0, CRITIC_SOURCE_CHAR_CAP) ?? ''));
  const shown = new Set(wordsOf([describeToday(new Date()), ...told].join('\n')).keys());
  const wanted = wordsOf(plainText(draft));
  let left = MAX_SEARCHED_CHARS;
  const all = [...new Set([...texts, ...sources.map(({ content }) => content ?? '')])];
  const searched = all.filter(({ length }) => {
    if (length > left) return false;
    left -= length;
    return true;
  });
  const read = searched.map(plainText).map((text) => ({ text, words: wordsOf(text) }));
  const known = [wanted, shown, ...read.map(({ words }) => words)];
  const isTelling = (word: string) =>
    // A name is written small nowhere.
    /\p{N}\.?\p{N}|@/u.test(word) ||
    (/^\p{Lu}\p{L}/u.test(word) && !known.some((words) => words.has(word.toLowerCase())));
  let passages = '';
  const unread: string[] = [];
  for (const [meaning, { word }] of wanted) {
    if (shown.has(meaning) || !isTelling(meaning)) continue;
    const source = read.find(({ words }) => words.has(meaning));
    const found = source?.words.get(meaning);
    if (!source || !found) {
      if (/^[\d.]+$|@/.test(meaning)) unread.push(word);
    } else if (passages.length < CRITIC_SOURCE_CHAR_CAP) {
      // A long list has thousands of them, and the critic reads no more.
      const passage = passageAround(source.text, found);
      passages += `${passages && '\n…\n'}${passage}`;
      for (const other of wordsOf(passage).keys()) shown.add(other);
    }
  }
  const isWhole =
    texts.length > 0 && searched.length === all.length && !texts.some((text) => IS_CUT.test(text));
  const nowhere = isWhole ? foundNowhere(unread, draft, read) : [];
  return [
    { title: 'Passages from what else the author has read', content: passages },
    {
      title: 'In the draft, but in nothing that the author has read, nor in what is left out here',
      content:
        nowhere.length > 0
          ? // Of a long list the end is cut off.
            `Report those that cannot have been worked out from the sources:\n${nowhere.join('; ')}`
          : '',
    },
  ];
}

/** From its paragraph, as much as stands near the word. */
function passageAround(text: string, { word, at }: Word): string {
  const before = text.slice(0, at).split('\n\n').at(-1) ?? '';
  const [rest = ''] = text.slice(at).split('\n\n');
  const end = word.length + PASSAGE_CHARS;
  // Cut between lines, and a long line between words: half an amount would be another one.
  const start = before
    .slice(-PASSAGE_CHARS)
    .replace(before.length > PASSAGE_CHARS ? /^(.*\n|[^\s"]*)/ : '', '');
  return `${start}${rest.slice(0, end).replace(rest.length > end ? /(\n.*|[^\s"]*)$/ : '', '')}`.toWellFormed();
}
