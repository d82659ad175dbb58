/*
 * Holds the rules by which the Home list is searched, sorted and split into categories, apart from
 * what draws them. The filter is a plain value with one default, which serves both as the starting
 * point and as the measure of whether something was changed. Category and text are read from the
 * entry of a row, so decisions and briefings go through the same path.
 */
import { FEED_CATEGORIES } from '#shared/feed/index.ts';
import { categoryOf, textsOf, timeOf, type StreamCategory, type StreamRow } from '../feed/streamEntries.ts';

export interface BriefingFilter {
  search: string;
  sort: 'importance' | 'recent' | 'oldest';
}

export const defaultFeedFilter: BriefingFilter = { search: '', sort: 'importance' };

export const isFeedFilterDirty = ({ search, sort }: BriefingFilter): boolean =>
  search !== defaultFeedFilter.search || sort !== defaultFeedFilter.sort;

export const SORTS = [
  { value: 'importance', label: 'Sort: Importance' },
  { value: 'recent', label: 'Sort: Most recent' },
  { value: 'oldest', label: 'Sort: Oldest' },
] as const satisfies readonly { value: BriefingFilter['sort']; label: string }[];

const CATEGORY_LABELS: Record<StreamCategory, string> = {
  todos: 'To-dos',
  opportunities: 'Opportunities',
  finance: 'Money',
  customers: 'Customers',
  communication: 'Messages',
  market: 'Market',
  people: 'People',
  compliance: 'Compliance',
  // Whatever is about none of the others.
  operations: 'Other',
};

/** The categories among the rows, in their settled order. */
export const categoryChips = (rows: readonly StreamRow[], chosen: StreamCategory | null) =>
  (['todos', ...FEED_CATEGORIES] as const).flatMap((category) => {
    // Counted without regard to the search, so typing does not change the numbers on the chips.
    const count = rows.filter(({ entry }) => categoryOf(entry) === category).length;
    return count > 0 || category === chosen ? { key: category, label: CATEGORY_LABELS[category], count } : [];
  });

/** Rows that hold every word of the search. By importance, they keep the order given. */
export function filterRows(
  rows: readonly StreamRow[],
  { search, sort }: BriefingFilter,
  category: StreamCategory | null,
): StreamRow[] {
  // An empty search splits into one empty string, which is dropped. No words are left then, and
  // the word test below passes for every row.
  const words = search.toLowerCase().split(/\s+/).filter(Boolean);
  const found = rows.filter(({ entry }) => {
    if (category && categoryOf(entry) !== category) return false;
    // Both sides are in lower case, and parts of words match too: "bri 8" finds "Briefing 8".
    const text = words.length > 0 ? textsOf(entry).toLowerCase() : '';
    return words.every((word) => text.includes(word));
  });
  if (sort === 'importance') return found;
  // Read once, so that all comparisons of one sort use the same moment.
  const now = Date.now();
  // For times 100 and 200, "recent" gives -1 * (100 - 200) = 100, which puts the later one first.
  const direction = sort === 'recent' ? -1 : 1;
  return found.toSorted((a, b) => direction * (timeOf(a.entry, now) - timeOf(b.entry, now)));
}
