import type { FeedCategory } from '#shared/feed/index.ts';
import type { StreamRow } from '../feed/streamEntries.ts';
import { FeedChipRow } from './FeedChipRow.tsx';
import { FeedFilterBar } from './FeedFilterBar.tsx';
import { categoryChips, type BriefingFilter } from './feedFilter.ts';
import { FeedSearchChip } from './FeedSearchChip.tsx';

interface HomeFiltersProps {
  /** What there is to choose from. */
  rows: readonly StreamRow[];
  resultCount: number;
  filter: BriefingFilter;
  onFilter: (filter: BriefingFilter) => void;
  category: FeedCategory | null;
  onCategory: (category: FeedCategory | null) => void;
  /** The long list has a bar of its own in place of the small search. */
  hasBar: boolean;
}

/** Narrows the list down. Set-up cards alone have nothing to be told apart by, and get no filters. */
export function HomeFilters({
  rows,
  resultCount,
  filter,
  onFilter,
  category,
  onCategory,
  hasBar,
}: HomeFiltersProps) {
  const categories = categoryChips(rows, category).map((chip) => ({
    ...chip,
    active: chip.key === category,
    onChoose: () => onCategory(chip.key === category ? null : chip.key),
  }));
  if (categories.length === 0 && !hasBar && !filter.search) return null;
  const everything = {
    key: 'all',
    label: 'Everything',
    count: rows.length,
    active: category === null,
    onChoose: () => onCategory(null),
  };
  return (
    <>
      <div className="mt-2.5 -ml-2.5">
        <FeedChipRow chips={[everything, ...categories]}>
          {!hasBar && (
            <FeedSearchChip
              search={filter.search}
              onChange={(search) => onFilter({ ...filter, search })}
              count={resultCount}
            />
          )}
        </FeedChipRow>
      </div>
      {hasBar && (
        <div className="mt-2">
          <FeedFilterBar
            filter={filter}
            onChange={onFilter}
            resultCount={resultCount}
            totalCount={rows.length}
          />
        </div>
      )}
    </>
  );
}
