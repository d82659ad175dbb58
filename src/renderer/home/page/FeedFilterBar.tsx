/*
 * Draws a search field and an order menu, and adds a clear button and a count of hits once the
 * filter differs from its resting state. It keeps no state of its own: each control sends a new
 * filter to the parent, and the bar shows whatever filter comes back.
 */
import { ChevronDown, X } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuChoice } from '#renderer/ui/Menu.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { countOf } from '#shared/countOf.ts';
import { defaultFeedFilter, isFeedFilterDirty, SORTS, type BriefingFilter } from './feedFilter.ts';

interface FeedFilterBarProps {
  filter: BriefingFilter;
  /**
   * Receives a whole filter, not just the changed part. The controls copy the current one and
   * replace their own field, so typing a search keeps the chosen order.
   */
  onChange: (filter: BriefingFilter) => void;
  resultCount: number;
  totalCount: number;
}

/** For the long list, in which there is something to look for. */
export function FeedFilterBar({ filter, onChange, resultCount, totalCount }: FeedFilterBarProps) {
  // Decides on both the clear button and the line of counts, so they come and go together.
  // Clearing sends the default filter, which resets the order along with the search.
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
