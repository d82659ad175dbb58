import { useState } from 'react';
import type { Slot } from '../feed/streamEntries.ts';

interface Placed {
  key: string;
  series?: string | undefined;
}

/**
 * The rows as the owner was shown them: what has left keeps its place, or gives it to the next of its series. What
 * is new waits, unless it comes after all others.
 */
export function holdOrder<Row extends Placed>(shown: readonly Row[], live: readonly Row[]) {
  const current = new Map(live.map((row) => [row.key, row]));
  const known = new Set(shown.map(({ key }) => key));
  const places = shown.map((row): Slot<Row> => {
    const next =
      current.get(row.key) ??
      live.find(({ key, series }) => series !== undefined && series === row.series && !known.has(key));
    if (next) known.add(next.key);
    return { row: next ?? row, isGone: !next };
  });
  const lastKnown = live.findLastIndex(({ key }) => known.has(key));
  const slots = [...places, ...live.slice(lastKnown + 1).map((row): Slot<Row> => ({ row, isGone: false }))];
  const placed = new Set(slots.map(({ row }) => row.key));
  return { slots, waiting: live.filter(({ key }) => !placed.has(key)) };
}

/**
 * Holds the list still while it is in the owner's hand. `view` names what the owner has chosen to see: with another
 * one the list is another.
 */
export function useSteadyOrder<Row extends Placed>(
  live: readonly Row[],
  { isInHand, view }: { isInHand: boolean; view: string },
) {
  const [kept, setKept] = useState({ rows: live, view });
  const isHeld = isInHand && view === kept.view && kept.rows.length > 0;
  const { slots, waiting } = isHeld
    ? holdOrder(kept.rows, live)
    : { slots: live.map((row): Slot<Row> => ({ row, isGone: false })), waiting: [] };
  const rows = slots.map(({ row }) => row);
  if (view !== kept.view || rows.length !== kept.rows.length || rows.some((row, at) => row !== kept.rows[at]))
    setKept({ rows, view });
  return { slots, waiting, release: () => setKept({ rows: live, view }) };
}
