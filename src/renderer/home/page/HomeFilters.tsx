/*
 * Draws the controls that narrow the Home list: a row of category chips with a small search beside
 * it or, for the long list, a bar below the chips with search, order and a clear button. Nothing
 * is stored here. The chosen category and the filter come in as props, and a click or keystroke
 * hands a complete new value up, from which the parent filters again and passes down a new result
 * count. The chips are counted over the rows given, before the search has narrowed them.
 */
import { ChevronDown, X } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuChoice } from '#renderer/ui/Menu.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { countOf } from '#shared/countOf.ts';
import type { StreamCategory, StreamRow } from '../feed/streamEntries.ts';
import { FeedChipRow } from './FeedChipRow.tsx';
import {
  categoryChips,
  defaultFeedFilter,
  isFeedFilterDirty,
  SORTS,
  type BriefingFilter,
} from './feedFilter.ts';
import { FeedSearchChip } from './FeedSearchChip.tsx';

interface HomeFiltersProps {
  /** What there is to choose from. */
  rows: readonly StreamRow[];
  resultCount: number;
  filter: BriefingFilter;
  onFilter: (filter: BriefingFilter) => void;
  category: StreamCategory | null;
  onCategory: (category: StreamCategory | null) => void;
  /** The long list has a bar of its own in place of the small search. */
  hasBar: boolean;
  /** Not all rows have been read, so nothing is counted. */
  hasMore: boolean;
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
  hasMore,
}: HomeFiltersProps) {
  // Categories without rows are left out, except the chosen one, which has to stay so that it can
  // be switched off.
  const categories = categoryChips(rows, category).map((chip) => ({
    ...chip,
    active: chip.key === category,
    // A second click on the active chip gives null, the same as choosing Everything.
    onChoose: () => onCategory(chip.key === category ? null : chip.key),
  }));
  // A search text is enough to keep the controls on screen; otherwise there would be no field left
  // to empty it in.
  if (categories.length === 0 && !hasBar && !filter.search) return null;
  const everything = {
    key: 'all',
    label: 'Everything',
    // At first only a few of them are shown.
    count: hasBar ? rows.length : 0,
    active: category === null,
    onChoose: () => onCategory(null),
  };
  // While more rows are still to be read a count would be too low, so the chips carry 0 instead.
  const chips = [everything, ...categories].map((chip) => (hasMore ? { ...chip, count: 0 } : chip));
  // Read from categories and not from chips, whose counts may just have been set to 0. Nine rows
  // that are all Money give one chip with 9, and 9 < 9 fails, so no chips are drawn. A tenth row
  // of another category makes it 9 < 10.
  const tellsApart = categories.some(({ active, count }) => active || count < rows.length);
  return (
    <>
      <div className="mt-2.5 -ml-2.5">
        <FeedChipRow chips={tellsApart ? chips : []}>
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

interface FeedFilterBarProps {
  filter: BriefingFilter;
  onChange: (filter: BriefingFilter) => void;
  resultCount: number;
  totalCount: number;
}

/** For the long list, in which there is something to look for. */
function FeedFilterBar({ filter, onChange, resultCount, totalCount }: FeedFilterBarProps) {
  // A changed order makes the filter dirty too, so Clear and the result line can appear without a
  // search. Clear resets search and order, but not the category, which is held apart from the
  // filter.
  const isDirty = isFeedFilterDirty(filter);
  return (
    <div>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          size="sm"
          label="Search briefings"
          placeholder="Search briefings…"
          value={filter.search}
          onChange={(search) => onChange({ ...filter, search })}
          className="w-64"
        />
        <Menu
          trigger={
            <Button size="sm">
              {SORTS.find(({ value }) => value === filter.sort)?.label}
              <ChevronDown />
            </Button>
          }
        >
          <MenuChoice
            label="Order"
            options={SORTS}
            value={filter.sort}
            onValueChange={(sort) => onChange({ ...filter, sort })}
          />
        </Menu>
        {isDirty && (
          <Button size="sm" variant="quiet" onClick={() => onChange(defaultFeedFilter)}>
            <X />
            Clear
          </Button>
        )}
      </div>
      {isDirty && (
        <p role="status" className="mt-1.5 text-small text-ink-3">
          <b className="text-ink">{resultCount}</b> of {countOf(totalCount, 'briefing')}
        </p>
      )}
    </div>
  );
}
