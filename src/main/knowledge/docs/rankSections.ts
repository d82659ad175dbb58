import { distinctWords, searchTerms } from '#main/lib/index.ts';
import { type KnowledgeDocText, type ReadingModel, readingModelFor, type Section } from './readingModel.ts';

const MAX_COUNT = 3;
const TITLE_WEIGHT = 1.5;
const CHARS_BEFORE_HIT = 40;
const MAX_STEMS = 30;

/** Stems are looked for as parts of words, so "deliveries" finds "delivery" and "priced" finds "pricing". */
function queryStems(query: string): string[] {
  const words = searchTerms(distinctWords(query));
  // A single letter is part of nearly any text.
  const telling = words.filter((word) => !/^[a-z]$/.test(word));
  const stems = (telling.length > 0 ? telling : words).map((word) =>
    word.replace(/(?<=\p{L}{4})(?:ies|ied|ing|ed|es|e|y)$|(?<=\p{L}{2}[^s\d])s$/u, ''),
  );
  return [...new Set(stems)].slice(0, MAX_STEMS);
}

/** The Turkish İ would grow by a character, and move every position behind it. */
const lowerCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase();

function positionsOf(stem: string, text: string, most = Infinity): number[] {
  const positions: number[] = [];
  for (let at = text.indexOf(stem); at >= 0; at = text.indexOf(stem, at + stem.length)) {
    if (positions.push(at) === most) break;
  }
  return positions;
}

/** The sections that mention the query, best first. A word counts for more the fewer sections hold it. */
export function rankSections(
  { text, sections }: ReadingModel,
  query: string,
): { section: Section; score: number }[] {
  const stems = queryStems(query);
  const counted = sections.map((section) => {
    const body = lowerCase(text.slice(section.start, section.end));
    return { section, counts: stems.map((stem) => positionsOf(stem, body, MAX_COUNT).length) };
  });
  const rarity = stems.map((_, i) =>
    Math.log(1 + sections.length / counted.filter(({ counts }) => counts[i]).length),
  );
  return counted
    .map(({ section, counts }) => {
      const title = lowerCase(section.title);
      const scores = stems.flatMap((stem, i) => {
        const count = counts[i];
        return count
          ? (rarity[i] ?? 0) * (1 + Math.log(count)) * (title.includes(stem) ? TITLE_WEIGHT : 1)
          : [];
      });
      const sum = scores.reduce((a, b) => a + b, 0);
      return { section, score: sum * (1 + scores.length / stems.length) };
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score);
}

export const bestSectionFor = (
  doc: KnowledgeDocText,
  query: string,
  model = readingModelFor(doc),
): Section | undefined => rankSections(model, query)[0]?.section;

/** The part of a text in which most words of the query stand close together. */
export function bestWindow(text: string, query: string, length = 200): string {
  const lower = lowerCase(text);
  const hits = queryStems(query)
    .flatMap((stem) => positionsOf(stem, lower).map((at) => ({ at, stem })))
    .toSorted((a, b) => a.at - b.at);
  if (hits.length === 0) return text.slice(0, length).trim().toWellFormed();

  let best = { at: 0, stems: -1 };
  for (const [i, { at }] of hits.entries()) {
    const stems = new Set<string>();
    for (let k = i, hit = hits[k]; hit && hit.at - at < length - CHARS_BEFORE_HIT; hit = hits[++k]) {
      stems.add(hit.stem);
    }
    if (stems.size > best.stems) best = { at, stems: stems.size };
  }
  const start = Math.max(0, best.at - CHARS_BEFORE_HIT);
  const end = start + length;
  return `${start > 0 ? '…' : ''}${text.slice(start, end).trim().toWellFormed()}${end < text.length ? '…' : ''}`;
}
