import { and, desc, eq, inArray, ne, sql } from 'drizzle-orm';
import { ownersName } from '#main/connections/index.ts';
import { getDb, memoryItems } from '#main/db/index.ts';
import { distinctWords, outsideTextsAmong, searchTerms } from '#main/lib/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { isCommonNumber, stemOf, WORDS_OF_ANY_LETTER } from '../retrieval/queryTerms.ts';
import { isMemoryOn } from '../retrieval/switchedOn.ts';
import { sentencesOf } from './forgetInGraph.ts';
import { memoryText, type MemoryItem } from './memoryItems.ts';

/** What an owner tells in a year or two. A search still finds what is older. */
const NEWEST = 1500;

/**
 * What holds until the owner says otherwise, the newest first. A topic is a document, and none of these sentences. What
 * he has forbidden is never too old.
 */
export function lastingFacts(workspaceId: string, isPrivate?: boolean): MemoryItem[] {
  const newestFirst = [desc(memoryItems.createdAt), sql`rowid DESC`];
  const worthiest = getDb()
    .select({ id: memoryItems.id })
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        inArray(memoryItems.type, ['long_term', 'preference']),
        ne(memoryItems.source, 'topic'),
        isMemoryOn(isPrivate),
      ),
    )
    .orderBy(desc(memoryItems.forbids), ...newestFirst)
    .limit(NEWEST);
  return getDb()
    .select()
    .from(memoryItems)
    .where(inArray(memoryItems.id, worthiest))
    .orderBy(...newestFirst)
    .all();
}

/** "Unit A" and "John B. Smith": one letter tells two of them apart. */
const ONE_LETTER_NAME = /(?<=[\p{L}\p{N}]\s)[A-HJ-Z](?!['’\p{L}\p{N}])/gu;

function tellingStems(text: string): Set<string> {
  const letters = new Set(text.match(ONE_LETTER_NAME)?.map((letter) => letter.toLowerCase()));
  const words = [...searchTerms(distinctWords(text)).filter((word) => !/^[a-z]$/.test(word)), ...letters];
  return new Set(words.map(stemOf));
}

const MOST_KEPT = 2000;
const readByContent = new Map<string, { words: string; stems: ReadonlySet<string> }>();

/** Kept, since every turn compares all facts with its matter. */
function read(fact: MemoryItem) {
  let known = readByContent.get(fact.content);
  if (!known) {
    const words = oneLine(memoryText(fact));
    known = { words, stems: tellingStems(words) };
    if (readByContent.size >= MOST_KEPT) readByContent.clear();
    readByContent.set(fact.content, known);
  }
  return known;
}

const stemsOf = (fact: MemoryItem): ReadonlySet<string> => read(fact).stems;

const shareIn = (said: ReadonlySet<string>, stems: ReadonlySet<string>): number =>
  stems.size === 0 ? 0 : stems.intersection(said).size / stems.size;

/** The share of a statement's words that stand in a text, in whatever form. */
export const shareSaidIn = (text: string, statement: string): number =>
  shareIn(tellingStems(text), tellingStems(statement));

/**
 * The same for a statement said anew, and for its opposite: "no" and "not" tell of no matter. In another order the same
 * words may tell something else, as of who owes whom.
 */
export const matterOf = (statement: string | MemoryItem): string =>
  [...(typeof statement === 'string' ? tellingStems(statement) : stemsOf(statement))].join(' ');

const REMEMBER = /^\W*(?:please\s+)?remember(?:\s+that)?\b/i;

export const asksToRemember = (said: string): boolean => REMEMBER.test(said);

/** Agents write of him in the third person. */
const inPlainWords = (text: string): string =>
  ` ${wordsIn(text)
    .map((word) => OF_HIM.get(word) ?? stemOf(word))
    .join(' ')} `.replace(/ the me /g, ' me ');
const OF_HIM: ReadonlyMap<string, string> = new Map([
  ...['i', 'we', 'owner', 'user'].map((word) => [word, 'me'] as const),
  ...['my', 'our', 'his', 'her', 'their'].map((word) => [word, 'my'] as const),
]);

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/**
 * Whether the owner has asked for just this to be remembered, and has said nothing else. Beside other words it may be a
 * quotation, a question or the opposite.
 */
export const isOwnersStatement = (said: string, statement: string): boolean =>
  asksToRemember(said) && inPlainWords(said.replace(REMEMBER, '')) === inPlainWords(statement);

/** A shorter one begins too many other words. */
const MIN_BEGINNING = 5;

const beginningsOf = (word: string): string[] =>
  /\d/.test(word)
    ? []
    : Array.from({ length: Math.max(0, word.length - MIN_BEGINNING + 1) }, (_, more) =>
        word.slice(0, MIN_BEGINNING + more),
      );

/** Of the words in a fact, those that a text speaks of: "Krallen" does so of "Krallenschneiden", and the other way round. */
function spokenOf(said: ReadonlySet<string>): (stems: ReadonlySet<string>) => string[] {
  const begun = new Set([...said].flatMap(beginningsOf));
  const isSpokenOf = (stem: string) =>
    said.has(stem) || begun.has(stem) || beginningsOf(stem).some((beginning) => said.has(beginning));
  return (stems) => [...stems].filter(isSpokenOf);
}

/**
 * Those that a text touches, the closest first. "The invoices of 2026" touch nothing else of that year. `besides`: stems
 * in the text that say nothing of its matter.
 */
export function closestTo(
  text: string,
  facts: readonly MemoryItem[],
  besides: ReadonlySet<string> = new Set(),
): MemoryItem[] {
  const spoken = spokenOf(tellingStems(text).difference(besides));
  return facts
    .map((item) => ({ item, said: spoken(stemsOf(item)), all: stemsOf(item).size }))
    .filter(({ said }) => said.some((stem) => !isCommonNumber(stem)))
    .toSorted((a, b) => b.said.length / b.all - a.said.length / a.all)
    .map(({ item }) => item);
}

/** Two telling words in common are more than a name that comes up everywhere. */
const SAME_MATTER = 2;

/** Whether a text is about the same as a fact. */
export function isAboutSame(text: string, fact: MemoryItem): boolean {
  const stems = stemsOf(fact);
  const shared = spokenOf(tellingStems(text))(stems).filter((stem) => !isCommonNumber(stem));
  return shared.length >= Math.min(SAME_MATTER, stems.size);
}

/** Without what a stranger may have written. */
function trustedFacts(workspaceId: string, isPrivate?: boolean): MemoryItem[] {
  const facts = lastingFacts(workspaceId, isPrivate);
  const doubtful = outsideTextsAmong(facts.map(({ id }) => id));
  return facts.filter(({ id }) => !doubtful.has(id));
}

/** What the owner has told of a matter, the closest first. */
export const factsAbout = (
  workspaceId: string,
  matter: string,
  limit: number,
  isPrivate?: boolean,
): MemoryItem[] => closestTo(matter, trustedFacts(workspaceId, isPrivate)).slice(0, limit);

const MOST_SINCE = 2;

/** The owner's name stands below each message, and most name a day, in his language too. */
function stemsOfAnyMessage(): ReadonlySet<string> {
  const days = Array.from({ length: 12 }, (_, at) => at).flatMap((at) => [
    new Date(2000, at).toLocaleDateString(undefined, { month: 'long' }),
    new Date(2000, 0, 1 + at).toLocaleDateString(undefined, { weekday: 'long' }),
  ]);
  return new Set([...wordsIn([ownersName(), ...days].join(' ')), ...WORDS_OF_ANY_LETTER].map(stemOf));
}

/** What has been told of a message's matter since that was written. It may say the opposite by now. */
export const factsSince = (
  workspaceId: string,
  {
    written,
    message,
    besides,
  }: { written: string; message: string; /** A chat. */ besides?: string | undefined },
): MemoryItem[] =>
  closestTo(
    message,
    trustedFacts(workspaceId).filter(
      ({ createdAt, sessionId }) => createdAt > written && !(besides && sessionId === besides),
    ),
    stemsOfAnyMessage(),
  ).slice(0, MOST_SINCE);

/** A sentence that was kept again, by each run of a workflow for example, is told once: on its newest day. */
function withoutCopies(facts: readonly MemoryItem[]): MemoryItem[] {
  const told = new Set<string>();
  return facts.filter((fact) => {
    const words = `${fact.forbids} ${read(fact).words}`;
    return !told.has(words) && told.add(words);
  });
}

interface FactsWanted {
  /** What the work is about, in any words. */
  matter: string;
  /** What was said before, by which those are understood: "Remind him" names nobody. */
  before?: string | undefined;
  /** With 0, only what he has forbidden. */
  most: number;
  isPrivate?: boolean | undefined;
  mayUse?: (fact: MemoryItem) => boolean;
}

/** Somebody who may not be told of a child is named in no list of children, so a ban comes whatever the matter is. */
const MOST_BANS = 20;

/**
 * What a piece of work is told of what the owner has said, the newest first. All that he has forbidden comes first, and
 * takes at most half the room from the rest. Half of that is for what touches the matter, however old, and half for the
 * newest, since a closing day shares no word with the order that it delays.
 */
export function factsFor(
  workspaceId: string,
  { matter, before = '', most, isPrivate, mayUse = () => true }: FactsWanted,
): MemoryItem[] {
  const facts = withoutCopies(trustedFacts(workspaceId, isPrivate).filter(mayUse));
  if (facts.length <= most) return facts;
  const touched = (some: readonly MemoryItem[], limit: number) => {
    const closest = closestTo(matter, some);
    if (!before) return closest.slice(0, limit);
    const ofBoth = closestTo(`${matter}\n${before}`, some);
    return [...new Set([...closest.slice(0, limit / 2), ...ofBoth])].slice(0, limit);
  };
  const worthiest = (some: readonly MemoryItem[], limit: number) =>
    [...new Set([...touched(some, limit / 2), ...some])].slice(0, limit);
  const [bans, others] = [facts.filter(({ forbids }) => forbids), facts.filter(({ forbids }) => !forbids)];
  const room = Math.max(most - bans.length, most / 2);
  const chosen = new Set([...worthiest(bans, MOST_BANS), ...worthiest(others, room)]);
  return facts.filter((fact) => chosen.has(fact));
}

const FACT_CHARS = 300;

/** Of two that differ the later one holds. A ban says how far it reaches: a name in a list tells something as well. */
export const whenTold = ({ createdAt, forbids }: Pick<MemoryItem, 'createdAt' | 'forbids'>): string =>
  `${createdAt.slice(0, 10)}${forbids ? ', holds for all that leaves the house, lists of names included' : ''}`;

export const datedFact = (fact: MemoryItem): string =>
  `${whenTold(fact)}: ${oneLine(memoryText(fact)).slice(0, FACT_CHARS).toWellFormed()}`;

/** For a model that may say which of them no longer hold. */
export const listKnownFacts = (facts: readonly MemoryItem[]): string =>
  facts.length > 0
    ? `Known facts:\n${facts.map((item, index) => `${index + 1}. ${oneLine(memoryText(item))}`).join('\n')}`
    : '';

/** The facts that a model named by their numbers in the list. */
export const factsNumbered = (known: readonly MemoryItem[], numbers: readonly unknown[]): MemoryItem[] =>
  known.filter((_, index) => numbers.includes(index + 1));

/** So much of its words must a sentence hold to tell a fact. */
const SAME_FACT = 0.7;

/** The lasting facts that a text tells, each in a sentence of its own. */
export function factsToldIn(workspaceId: string, text: string, isPrivate?: boolean): MemoryItem[] {
  const sentences = sentencesOf(text).map(tellingStems);
  return lastingFacts(workspaceId, isPrivate).filter((item) => {
    const stems = stemsOf(item);
    return sentences.some((said) => shareIn(said, stems) >= SAME_FACT);
  });
}

const stemsByText = new Map<string, Set<string>[]>();

/** Kept as well, since every message of a chat looks through all standing work. */
function stemsOfSentences(text: string): Set<string>[] {
  let stems = stemsByText.get(text);
  if (!stems) {
    stems = sentencesOf(text).map(tellingStems);
    if (stemsByText.size >= MOST_KEPT) stemsByText.clear();
    stemsByText.set(text, stems);
  }
  return stems;
}

/** Instructions say in passing what a fact says in a sentence of its own. */
const REPEATED = 0.6;

/** Of the facts, those that a text repeats with all their figures: "until 5" is not what "until 6" said. */
export function factsRepeatedIn(text: string, facts: readonly MemoryItem[]): MemoryItem[] {
  const sentences = stemsOfSentences(text);
  return facts.filter((fact) => {
    const stems = stemsOf(fact);
    const figures = [...stems].filter((stem) => /\d/.test(stem));
    return sentences.some(
      (said) => figures.every((one) => said.has(one)) && shareIn(said, stems) >= REPEATED,
    );
  });
}
