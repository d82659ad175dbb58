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
  const passages = passagesFor(draft, [...first, ...last], textsRead());
  return [
    ...first,
    { title: 'Passages from what else the author has read', content: passages },
    ...last,
  ].filter(({ content }) => content);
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

/** Each word, with its first place. */
function wordsOf(text: string): Map<string, number> {
  const places = new Map<string, number>();
  for (const { 0: word, index } of text.matchAll(WORD)) if (!places.has(word)) places.set(word, index);
  return places;
}

/** For each name, figure and address of the draft that the sources lack, the newest passage that holds it. */
function passagesFor(draft: string, sources: readonly CriticSource[], texts: readonly string[]): string {
  const told = sources.map(({ content }) => content?.slice(0, CRITIC_SOURCE_CHAR_CAP));
  const shown = new Set(wordsOf([describeToday(new Date()), ...told].join('\n')).keys());
  const wanted = wordsOf(draft);
  let left = MAX_SEARCHED_CHARS;
  const read = texts
    .filter(({ length }) => (left -= length) >= 0)
    .map((text) => ({ text, words: wordsOf(text) }));
  const all = [wanted, shown, ...read.map(({ words }) => words)];
  const isTelling = (word: string) =>
    // A name is written small nowhere.
    /\p{N}{2}|@/u.test(word) ||
    (/^\p{Lu}\p{L}/u.test(word) && !all.some((words) => words.has(word.toLowerCase())));
  let passages = '';
  for (const word of wanted.keys()) {
    // A long list has thousands of them, and the critic reads no more.
    if (passages.length > CRITIC_SOURCE_CHAR_CAP) break;
    if (shown.has(word) || !isTelling(word)) continue;
    const source = read.find(({ words }) => words.has(word));
    if (!source) continue;
    const passage = passageAround(source.text, source.words.get(word) ?? 0, word.length);
    passages += `${passages && '\n…\n'}${passage}`;
    for (const other of wordsOf(passage).keys()) shown.add(other);
  }
  return passages;
}

/** Within its paragraph. */
function passageAround(text: string, at: number, length: number): string {
  const before = text.slice(Math.max(0, at - PASSAGE_CHARS), at);
  const rest = text.slice(at, at + length + PASSAGE_CHARS);
  return `${before.split('\n\n').at(-1)}${rest.split('\n\n')[0]}`.toWellFormed();
}
