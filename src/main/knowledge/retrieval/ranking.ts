import type { FtsMatch } from '#main/lib/index.ts';

export interface Found {
  id: string;
  /** From 0 to 1. */
  score: number;
}

/** From 0 for the weakest match to 1 for the strongest; 1 for all when they are equal. */
export function normalizeFtsRanks(results: readonly FtsMatch[]): Map<string, number> {
  const strengths = results.map(({ rank }) => Math.abs(rank));
  const min = Math.min(...strengths);
  const range = Math.max(...strengths) - min;
  return new Map(results.map(({ id, rank }) => [id, range === 0 ? 1 : (Math.abs(rank) - min) / range]));
}

/** Reciprocal-rank fusion: what stands high in both lists comes first. In a tie, list A decides. */
export function rrfMerge(listA: readonly string[], listB: readonly string[], k = 60): string[] {
  const totals = new Map<string, number>();
  for (const list of [listA, listB]) {
    for (const [position, id] of list.entries())
      totals.set(id, (totals.get(id) ?? 0) + 1 / (k + position + 1));
  }
  return [...totals].toSorted(([, a], [, b]) => b - a).map(([id]) => id);
}

export const bestFirst = <Item extends { score: number }>(items: readonly Item[]): Item[] =>
  items.toSorted((a, b) => b.score - a.score);

export const idsOf = (found: readonly { id: string }[]): string[] => found.map(({ id }) => id);

/** The rows in the order in which they were found, with their scores. */
export const withScores = <Row extends { id: string }>(
  found: readonly Found[],
  rows: Row[],
): (Row & Found)[] =>
  found.flatMap(({ id, score }) => rows.filter((row) => row.id === id).map((row) => ({ ...row, score })));
