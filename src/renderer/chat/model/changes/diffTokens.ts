interface DiffStep {
  token: string;
  type: 'same' | 'added' | 'removed';
}

/** Above this many pairs of tokens the table would take more memory than a comparison is worth. */
const MAX_CELLS = 40_000_000;

/**
 * Compares two lists by their longest common subsequence, walking both from the start. Where both ways
 * are as good, `tie` says which side goes first.
 */
function diffTokens(old: string[], fresh: string[], tie: 'removed' | 'added'): DiffStep[] {
  // What both begin with is the same either way. The ends are left alone: cutting them changes how ties fall.
  let start = 0;
  while (start < old.length && old[start] === fresh[start]) start++;
  const steps = old.slice(0, start).map((token): DiffStep => ({ token, type: 'same' }));

  const [left, right] = [old.slice(start), fresh.slice(start)];
  const remove = (token: string): DiffStep => ({ token, type: 'removed' });
  const add = (token: string): DiffStep => ({ token, type: 'added' });
  if (left.length * right.length > MAX_CELLS) {
    const [first, second] =
      tie === 'removed' ? [left.map(remove), right.map(add)] : [right.map(add), left.map(remove)];
    return [...steps, ...first, ...second];
  }

  const width = right.length + 1;
  const common = commonLengths(left, right);
  const commonFrom = (i: number, j: number) => common[i * width + j] ?? 0;
  let [i, j] = [0, 0];
  while (i < left.length || j < right.length) {
    const [removed, added] = [left[i], right[j]];
    if (removed !== undefined && removed === added) {
      steps.push({ token: removed, type: 'same' });
      i++;
      j++;
      continue;
    }
    const gain = commonFrom(i + 1, j) - commonFrom(i, j + 1);
    const removeFirst = tie === 'removed' ? gain >= 0 : gain > 0;
    if (removed !== undefined && (added === undefined || removeFirst)) {
      steps.push(remove(removed));
      i++;
    } else if (added !== undefined) {
      steps.push(add(added));
      j++;
    }
  }
  return steps;
}

/** Row by row, how long the longest common subsequence is from each pair of positions to the ends. */
function commonLengths(left: string[], right: string[]): Uint32Array | Uint16Array {
  const ids = new Map<string, number>();
  const idOf = (token: string) => {
    const id = ids.get(token) ?? ids.size;
    ids.set(token, id);
    return id;
  };
  const [a, b] = [Uint32Array.from(left, idOf), Uint32Array.from(right, idOf)];
  const width = b.length + 1;
  const size = (a.length + 1) * width;
  const table = Math.min(a.length, b.length) < 65_536 ? new Uint16Array(size) : new Uint32Array(size);
  for (let i = a.length - 1; i >= 0; i--) {
    const row = i * width;
    for (let j = b.length - 1; j >= 0; j--) {
      const cell = row + j;
      table[cell] =
        a[i] === b[j]
          ? (table[cell + width + 1] as number) + 1
          : Math.max(table[cell + width] as number, table[cell + 1] as number);
    }
  }
  return table;
}

export interface DiffLine {
  kind: 'same' | 'add' | 'remove';
  text: string;
}

const KINDS = { same: 'same', added: 'add', removed: 'remove' } as const;

/** What changed between two texts, line by line. Of a changed stretch the old lines come first. */
export function computeDiff(original: string, proposed: string): DiffLine[] {
  // Compared from the last line up, so that an added line shows where it ends, not where it might begin.
  const fromEnd = (text: string) => text.split('\n').toReversed();
  return diffTokens(fromEnd(original), fromEnd(proposed), 'added')
    .map(({ token, type }): DiffLine => ({ kind: KINDS[type], text: token }))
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
const TOKEN = new RegExp(`${ADDRESS.source}|[\\p{L}\\p{N}_'’]+|\\s+|[^\\p{L}\\p{N}_'’\\s]`, 'gu');

/** Addresses, words, runs of space and single marks; put together they are the text again. */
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
    coalesce(diffTokens(old, fresh, 'removed').map(({ token, type }) => ({ value: token, type }))),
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
