import type { LucideIcon } from 'lucide-react';

/** A command, or a place to go to. */
export interface PaletteEntry {
  id: string;
  label: string;
  keywords?: readonly string[];
  icon: LucideIcon;
  /** The keys that do the same. */
  keys?: string;
  run: () => void;
}

type Matched = Pick<PaletteEntry, 'label' | 'keywords'>;

/** How well an entry fits, 0 being best; null when it does not. */
function scoreOf({ label, keywords = [] }: Matched, query: string): number | null {
  const name = label.toLowerCase();
  if (name.startsWith(query)) return 0;
  if (name.includes(query)) return 1;
  return keywords.some((keyword) => keyword.toLowerCase().includes(query)) ? 2 : null;
}

/** The entries that match what was typed, best first; all of them while nothing is. */
export function matchPaletteEntries<Entry extends Matched>(
  query: string,
  entries: readonly Entry[],
): Entry[] {
  const typed = query.trim().toLowerCase();
  if (!typed) return [...entries];
  return entries
    .map((entry) => ({ entry, score: scoreOf(entry, typed) }))
    .filter((match): match is { entry: Entry; score: number } => match.score !== null)
    .toSorted((a, b) => a.score - b.score)
    .map(({ entry }) => entry);
}
