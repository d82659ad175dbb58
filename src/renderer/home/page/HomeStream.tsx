/*
 * Turns the Home surface into the list on screen, together with its filters, notices and buttons
 * for more. Rows pass through three steps: the short or the full list is picked as the source, the
 * filter and category narrow it, and the steady order decides which of the result is drawn now and
 * which waits behind a button. The search and order belong to the parent, while the category, the
 * open card and the open fold are kept here. The first load and an error without rows replace the
 * whole list; an error with rows only adds a notice above them.
 */
import { ArrowUp } from 'lucide-react';
import { useMemo } from 'react';
import { Link } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { isAgentWaiting } from '#shared/home/index.ts';
import {
  FeedEmptyState,
  FilterEmptyState,
  PublisherFeedLoadMore,
  PublisherLowSignalToggle,
} from '../feed/listFurniture.tsx';
import type { StreamCategory, StreamRow } from '../feed/streamEntries.ts';
import { defaultFeedFilter, filterRows, type BriefingFilter } from './feedFilter.ts';
import { HomeFilters } from './HomeFilters.tsx';
import { useSteadyOrder } from './useSteadyOrder.ts';
import { useHand, useSteadyPress } from './useHand.ts';
import type { useHomeSurface } from './useHomeSurface.ts';

/**
 * The most links to groups with left-out cards that stand beside the Show all button.
 */
const MOST_ROOMS = 3;
/** Fewer are taken in at a glance. */
const FEWEST_TO_FILTER = 3;

interface HomeStreamProps {
  surface: ReturnType<typeof useHomeSurface>;
  filter: BriefingFilter;
  onFilter: (filter: BriefingFilter) => void;
}

/** Home's sheet with what narrows and extends it. */
export function HomeStream({ surface, filter, onFilter }: HomeStreamProps) {
  const { stack, feed, few, all, parked, isReady, error, retry, DecisionCardView, FeedStream } = surface;
  const { showAll, setShowAll } = stack;
  const [category, setCategory] = useKeptState<StreamCategory | null>('category', null);
  // One key serves both the main list and the parked fold, so opening a card in one closes a card
  // that was open in the other.
  const [openKey, setOpenKey] = useKeptState<string | null>('open card', null);
  const [isFoldOpen, setIsFoldOpen] = useKeptState('fold', false);
  const hand = useHand();

  // A search and a category look through everything, not through the few that are shown.
  const isSearching = filter.search.trim() !== '';
  // The order is not counted here: sorting by date alone rearranges the few rows and does not
  // bring in the rest. Spaces alone are no search either.
  const isFiltered = category !== null || isSearching;
  const hasAll = showAll || isFiltered;
  const source = hasAll ? all.rows : few.rows;
  // Parked rows join for a search but not for a category alone. They are appended, so by
  // importance they come after the other matches.
  const live = useMemo(
    () => filterRows([...source, ...(isSearching ? parked : [])], filter, category),
    [source, isSearching, parked, filter, category],
  );
  // A string compares by its content, so a filter object that is new but equal leaves the view
  // unchanged. Expanding the list, or changing the search, order or category, gives a different
  // one.
  const view = JSON.stringify([hasAll, filter, category]);
  // Slots are what is drawn, including rows marked as gone that still hold their place. Waiting
  // rows are in the live list but not drawn until release is called.
  const { slots, waiting, release } = useSteadyOrder(live, { isInHand: hand.isInHand, view });
  // The joined keys change when a drawn row is replaced or moves, but not when a row is merely
  // waiting.
  const steadyPress = useSteadyPress(slots.map(({ row }) => row.key).join('\n'));

  // Stands below the hooks, which must run in the same order on each render. With rows at hand an
  // error does not end here: the old list stays, with a notice above it.
  if (!isReady || !FeedStream || (error && source.length === 0)) {
    return (
      <Sheet className="mt-4">
        {error ? <ErrorState text={error.message} onRetry={retry} /> : <LoadingRows rows={3} />}
      </Sheet>
    );
  }

  // The two parts live in different places, the category here and the filter with the parent.
  // Without both, the empty state could remain after a click on its button. The order goes back to
  // importance as well.
  const clear = () => {
    setCategory(null);
    onFilter(defaultFeedFilter);
  };
  const toggle = (key: string) => setOpenKey((open) => (open === key ? null : key));
  // Draws nothing as long as the surface has no DecisionCardView yet; the rest of the list does
  // not wait for it.
  const drawDecision = (card: DecisionCard, position: number, count: number) =>
    DecisionCardView && (
      <DecisionCardView card={card} position={position} count={count} onResolved={stack.onResolved} />
    );
  // With 10 rows of which 8 are shown this is 2, and the button reads "Show all 10". At 0 there is
  // nothing to expand, and the button is absent unless the list is expanded already.
  const left = all.rows.length - few.rows.length;

  return (
    <>
      {(slots.length >= FEWEST_TO_FILTER || isFiltered || showAll) && (
        <HomeFilters
          rows={all.rows}
          resultCount={live.length}
          filter={filter}
          onFilter={onFilter}
          category={category}
          onCategory={setCategory}
          hasBar={showAll}
          hasMore={feed.hasMore}
        />
      )}
      {error && (
        <p role="alert" className="mt-2.5 flex items-center gap-2 text-ui text-failed-ink">
          Some of this could not be read, and what you see may be out of date.
          <Button size="sm" onClick={retry}>
            Try again
          </Button>
        </p>
      )}
      <div ref={hand.list} {...hand.handlers} {...steadyPress} className="relative mt-2.5 [h1+&]:mt-4">
        {waiting.length > 0 && <NewRowsButton rows={waiting} onShow={release} />}
        <Sheet data-tour="briefings">
          {slots.length > 0 ? (
            <FeedStream
              slots={slots}
              hasBands={showAll && filter.sort === 'importance'}
              drawDecision={drawDecision}
              openKey={openKey}
              onOpen={toggle}
            />
          ) : isFiltered ? (
            <FilterEmptyState onClear={clear} />
          ) : (
            <FeedEmptyState />
          )}
        </Sheet>
      </div>
      {hasAll && (
        <PublisherFeedLoadMore
          hasMore={feed.hasMore}
          isLoading={feed.isLoadingMore}
          onLoadMore={feed.loadMore}
        />
      )}
      {!isFiltered && (showAll || left > 0) && (
        <div className="mt-2 -ml-2.5 flex flex-wrap items-center gap-1 text-ui">
          <Button size="sm" variant="quiet" onClick={() => setShowAll(!showAll)}>
            {showAll ? 'Show less' : feed.hasMore ? 'Show all' : `Show all ${all.rows.length}`}
          </Button>
          {!showAll &&
            few.selection.overflow.slice(0, MOST_ROOMS).map(({ groupKey, groupLabel, groupHref, count }) => (
              <Link
                key={groupKey}
                to={groupHref}
                className="rounded-2 px-2.5 py-1 text-ink-2 hover:bg-hover hover:text-ink"
              >
                {count} more in {groupLabel}
              </Link>
            ))}
        </div>
      )}
      {!isFiltered && (
        <div className="mt-2.5">
          <PublisherLowSignalToggle
            count={parked.length}
            open={isFoldOpen}
            onToggle={() => setIsFoldOpen(!isFoldOpen)}
          />
          {isFoldOpen && parked.length > 0 && (
            <Sheet className="mt-2.5">
              <FeedStream
                slots={parked.map((row) => ({ row, isGone: false }))}
                drawDecision={drawDecision}
                openKey={openKey}
                onOpen={toggle}
              />
            </Sheet>
          )}
        </div>
      )}
    </>
  );
}

/** What has come while the owner was at the list. */
function NewRowsButton({ rows, onShow }: { rows: readonly StreamRow[]; onShow: () => void }) {
  // Cards that wait on the owner take over the label: three new rows of which one waits read "1
  // waiting on you", not "3 new". A click brings in the others too.
  const waits = rows.filter(({ entry }) => entry.type === 'decision' && isAgentWaiting(entry.card)).length;
  return (
    <div className="pointer-events-none sticky top-2 z-10 flex h-0 justify-center">
      <Button
        size="sm"
        className="fade pointer-events-auto rounded-full border-transparent bg-raised shadow-2"
        onClick={onShow}
      >
        <ArrowUp />
        {waits > 0 ? `${waits} waiting on you` : `${rows.length} new`}
      </Button>
    </div>
  );
}
