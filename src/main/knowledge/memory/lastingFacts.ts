import { and, desc, eq, inArray, ne } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import { distinctWords, searchTerms } from '#main/lib/index.ts';
import { stemOf } from '../retrieval/queryTerms.ts';
import { isMemoryOn } from '../retrieval/switchedOn.ts';
import { sentencesOf } from './forgetInGraph.ts';
import { memoryText, type MemoryItem } from './memoryItems.ts';

const NEWEST = 500;

/** What holds until the owner says otherwise, the newest first. A topic is a document, and none of these sentences. */
export const lastingFacts = (workspaceId: string, isPrivate?: boolean): MemoryItem[] =>
  getDb()
    .select()
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        inArray(memoryItems.type, ['long_term', 'preference']),
        ne(memoryItems.source, 'topic'),
        isMemoryOn(isPrivate),
      ),
    )
    .orderBy(desc(memoryItems.createdAt))
    .limit(NEWEST)
    .all();

const tellingStems = (text: string): Set<string> =>
  new Set(
    searchTerms(distinctWords(text))
      .filter((word) => !/^[a-z]$/.test(word))
      .map(stemOf),
  );

const shareIn = (said: ReadonlySet<string>, stems: ReadonlySet<string>): number =>
  stems.size === 0 ? 0 : stems.intersection(said).size / stems.size;

/** The share of a statement's words that stand in a text, in whatever form. */
export const shareSaidIn = (text: string, statement: string): number =>
  shareIn(tellingStems(text), tellingStems(statement));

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

/** The lasting facts that a text touches, the closest first. */
export function factsAbout(
  workspaceId: string,
  text: string,
  limit: number,
  isPrivate?: boolean,
): MemoryItem[] {
  const said = tellingStems(text);
  return lastingFacts(workspaceId, isPrivate)
    .map((item) => ({ item, share: shareIn(said, tellingStems(memoryText(item))) }))
    .filter(({ share }) => share > 0)
    .toSorted((a, b) => b.share - a.share)
    .slice(0, limit)
    .map(({ item }) => item);
}

/** So much of its words must a sentence hold to tell a fact. */
const SAME_FACT = 0.7;

/** The lasting facts that a text tells, each in a sentence of its own. */
export function factsToldIn(workspaceId: string, text: string, isPrivate?: boolean): MemoryItem[] {
  const sentences = sentencesOf(text).map(tellingStems);
  return lastingFacts(workspaceId, isPrivate).filter((item) => {
    const stems = tellingStems(memoryText(item));
    return sentences.some((said) => shareIn(said, stems) >= SAME_FACT);
  });
}
