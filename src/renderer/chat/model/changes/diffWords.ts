import { diffTokens } from './diffTokens.ts';

export interface DiffSegment {
  value: string;
  type: 'same' | 'added' | 'removed';
}

/** Longer texts read better as replaced whole than as thousands of scattered words. */
const MAX_TOKENS = 2000;

/** Words, runs of space and single marks; put together they are the text again. */
const tokenize = (text: string): string[] => text.match(/[\p{L}\p{N}_'’]+|\s+|[^\p{L}\p{N}_'’\s]/gu) ?? [];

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
  return coalesce(diffTokens(old, fresh, 'removed').map(({ token, type }) => ({ value: token, type })));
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
