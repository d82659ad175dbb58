import { diffArrays } from 'diff';

interface Stretch {
  tokens: string[];
  type: 'same' | 'added' | 'removed';
}

/** Texts with more changes than this have little in common, and looking for it would hold up the window. */
const MAX_CHANGES = 2000;

function compare(before: string[], after: string[]): Stretch[] {
  const stretches = diffArrays(before, after, { maxEditLength: MAX_CHANGES });
  if (!stretches) {
    const start = before.findIndex((token, index) => token !== after[index]);
    return [
      { tokens: before.slice(0, start), type: 'same' },
      { tokens: before.slice(start), type: 'removed' },
      { tokens: after.slice(start), type: 'added' },
    ];
  }
  return stretches.map(({ value, added, removed }) => ({
    tokens: value,
    type: added ? 'added' : removed ? 'removed' : 'same',
  }));
}

export interface DiffLine {
  kind: 'same' | 'add' | 'remove';
  text: string;
}

/** Compared the other way round, since the list is turned over: of a changed stretch the old lines come first. */
const KINDS = { same: 'same', added: 'remove', removed: 'add' } as const;

/** What changed between two texts, line by line. Of a changed stretch the old lines come first. */
export function computeDiff(original: string, proposed: string): DiffLine[] {
  // Compared from the last line up, so that an added line shows where it ends, not where it might begin.
  const fromEnd = (text: string) => text.split('\n').toReversed();
  return compare(fromEnd(proposed), fromEnd(original))
    .flatMap(({ tokens, type }) => tokens.map((text): DiffLine => ({ kind: KINDS[type], text })))
    .toReversed();
}

export interface DiffSegment {
  value: string;
  type: 'same' | 'added' | 'removed';
}

/** Longer texts read better as replaced whole than as thousands of scattered words. */
const MAX_TOKENS = 2000;

/** An address whose halves were changed one by one could not be read. */
const ADDRESS = /[^\s<>()",;]+@[^\s<>()",;]*[\p{L}\p{N}]|https?:\/\/\S*[\p{L}\p{N}/]/u;
/** Nor could a price or a time. A comma belongs to a number only before three digits: "1,2" is a list. */
const NUMBER = /\d+(?:[.:]\d+|,\d{3}(?!\d))+/u;
const TOKEN = new RegExp(
  `${ADDRESS.source}|${NUMBER.source}|[\\p{L}\\p{N}_'’]+|\\s+|[^\\p{L}\\p{N}_'’\\s]`,
  'gu',
);

/** Addresses, numbers, words, runs of space and single marks; put together they are the text again. */
const tokenize = (text: string): string[] => text.match(TOKEN) ?? [];

/** What changed between two texts, word by word. A replaced word reads old, then new. */
export function diffWords(before: string, after: string): DiffSegment[] {
  if (before === after) return coalesce([{ value: before, type: 'same' }]);
  const [old, fresh] = [tokenize(before), tokenize(after)];
  if (old.length > MAX_TOKENS || fresh.length > MAX_TOKENS) {
    return coalesce([
      { value: before, type: 'removed' },
      { value: after, type: 'added' },
    ]);
  }
  return inPhrases(
    coalesce(compare(old, fresh).map(({ tokens, type }) => ({ value: tokens.join(''), type }))),
  );
}

/** Words replaced one after another read as one phrase, old then new, not as a word of each in turn. */
function inPhrases(segments: DiffSegment[]): DiffSegment[] {
  const phrases: DiffSegment[] = [];
  let added: DiffSegment[] = [];
  for (const [index, segment] of segments.entries()) {
    const { type, value } = segment;
    const isBetweenWords = index > 0 && index < segments.length - 1 && /^[^\S\n]+$/.test(value);
    if (type === 'added' || (type === 'same' && isBetweenWords)) added.push({ type: 'added', value });
    if (type === 'removed' || (type === 'same' && isBetweenWords)) phrases.push({ type: 'removed', value });
    if (type === 'same' && !isBetweenWords) {
      phrases.push(...added, segment);
      added = [];
    }
  }
  return coalesce([...phrases, ...added]);
}

function coalesce(segments: DiffSegment[]): DiffSegment[] {
  const merged: DiffSegment[] = [];
  for (const { value, type } of segments) {
    const last = merged.at(-1);
    if (last?.type === type) last.value += value;
    else if (value !== '') merged.push({ value, type });
  }
  return merged;
}
