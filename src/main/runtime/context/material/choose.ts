/** Why something belongs into the prompt of a turn. */
export type Reason = 'always' | 'linked' | 'mentioned' | 'relevant';

const REASONS: readonly Reason[] = ['always', 'linked', 'mentioned', 'relevant'];

export type Chosen<Row> = Row & {
  why: Reason;
  /** From 0 to 1, when a search found it. */
  score?: number;
};

export interface Reasons<Row> {
  isAlways?: (row: Row) => boolean;
  linked?: readonly string[];
  mentioned?: readonly string[];
  relevant?: ReadonlyMap<string, number>;
}

/** The rows that have a reason to be there, in the order of their reasons; of those that match, the best first. */
export function choose<Row extends { id: string }>(
  rows: readonly Row[],
  { isAlways, linked = [], mentioned = [], relevant = new Map() }: Reasons<Row>,
): Chosen<Row>[] {
  const reasonFor = (row: Row): Reason | undefined => {
    if (isAlways?.(row)) return 'always';
    if (linked.includes(row.id)) return 'linked';
    if (mentioned.includes(row.id)) return 'mentioned';
    return relevant.has(row.id) ? 'relevant' : undefined;
  };
  return rows
    .flatMap((row): Chosen<Row>[] => {
      const why = reasonFor(row);
      const score = relevant.get(row.id);
      return why ? [{ ...row, why, ...(score !== undefined && { score }) }] : [];
    })
    .toSorted((a, b) => REASONS.indexOf(a.why) - REASONS.indexOf(b.why) || (b.score ?? 0) - (a.score ?? 0));
}

export const scoresOf = (items: readonly { id: string; score: number }[]): Map<string, number> =>
  new Map(items.map(({ id, score }) => [id, score]));
