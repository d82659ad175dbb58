import { distinctWords } from './words.ts';

/** How much two texts have in common: the words in both of them, as a share of all their words. */
export function jaccardSimilarity(textA: string, textB: string): number {
  const a = distinctWords(textA);
  const b = distinctWords(textB);
  if (a.size === 0 && b.size === 0) return 1;
  const common = a.intersection(b).size;
  return common / (a.size + b.size - common);
}
