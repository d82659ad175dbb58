import { diffTokens } from './diffTokens.ts';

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
