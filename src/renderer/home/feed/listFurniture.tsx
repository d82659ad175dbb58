/** What stands around the cards of a feed: headings, the fold, the end of the list and what stands in place of cards. */
import { Activity, SearchX } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { countOf } from '#shared/countOf.ts';
import type { FeedBand } from '#shared/feed/index.ts';

/** How far ahead of the list's end the next page is asked for. */
const AHEAD_PX = 160;

const BANDS: Record<FeedBand, { label: string; dot: string }> = {
  needs_you: { label: 'Needs you', dot: 'bg-needs-ink' },
  worth_knowing: { label: 'Worth knowing', dot: 'bg-accent-ink' },
  context: { label: 'In the background', dot: 'bg-ink-3' },
  low: { label: 'Low signal', dot: 'bg-ink-3' },
};

export function PublisherBandHeader({ band, count }: { band: FeedBand; count: number }) {
  // `PulseFeedStream` counts only the rows still there, so the heading goes with the last card of
  // its band, though the places of the cards remain.
  if (count === 0) return null;
  const { label, dot } = BANDS[band];
  return (
    <h2 className="kind flex items-center gap-2 px-4 pt-4 pb-1">
      <span aria-hidden className={cn('size-1.5 rounded-full', dot)} />
      {label}
      <span aria-hidden className="h-px flex-1 bg-line" />
      {count}
    </h2>
  );
}

interface LowSignalToggleProps {
  count: number;
  open: boolean;
  onToggle: () => void;
}

/**
 * Holds no state: the caller keeps `open` and changes it in `onToggle`.
 */
export function PublisherLowSignalToggle({ count, open, onToggle }: LowSignalToggleProps) {
  if (count === 0) return null;
  return (
    <button
      type="button"
      aria-expanded={open}
      onClick={onToggle}
      className="h-7.5 w-full rounded-2 border border-dashed border-line-2 px-4 text-left text-ui text-ink-2 hover:bg-hover hover:text-ink"
    >
      {open ? '▾' : '▸'} Low signal · {countOf(count, 'parked briefing')}
    </button>
  );
}

interface LoadMoreProps {
  hasMore: boolean;
  isLoading: boolean;
  onLoadMore: () => void;
}

/** The nearest box that scrolls; null stands for the window. */
function viewportOf(element: Element): Element | null {
  // The search starts at the parent, so the element itself is never the answer. A box counts by
  // its style alone, even if its content fits at the moment; one with `hidden` is passed over.
  for (let box = element.parentElement; box; box = box.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  }
  return null;
}

/** Stands after the last card and asks for more before the reader gets there. */
export function PublisherFeedLoadMore({ hasMore, isLoading, onLoadMore }: LoadMoreProps) {
  const marker = useRef<HTMLParagraphElement>(null);
  // A new observer reports at once where the marker stands. So when a page has loaded and the
  // marker is still within reach, the next page is asked for without any scrolling. While loading
  // there is no observer, which prevents a second request. `onLoadMore` should stay the same
  // function between renders, or each render sets up an observer that reports again.
  useEffect(() => {
    if (!marker.current || !hasMore || isLoading) return undefined;
    // The margin widens only the root's own box. With the window as root, a marker inside a
    // scrolling box would be clipped by it and reported only once in view, not 160 pixels ahead.
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && onLoadMore(),
      { root: viewportOf(marker.current), rootMargin: `${AHEAD_PX}px` },
    );
    observer.observe(marker.current);
    return () => observer.disconnect();
  }, [hasMore, isLoading, onLoadMore]);
  // While loading, the line stays even if `hasMore` is false.
  if (!hasMore && !isLoading) return null;
  return (
    <p ref={marker} className="py-4 text-center text-small text-ink-3">
      {isLoading ? 'Loading…' : 'Scroll for more'}
    </p>
  );
}

export const FeedEmptyState = () => (
  <EmptyState
    icon={Activity}
    title="No briefings yet"
    text="Completed work will show up here as short briefings."
  />
);

export const FilterEmptyState = ({ onClear }: { onClear: () => void }) => (
  <EmptyState
    icon={SearchX}
    title="No results"
    text="No items match the current filters."
    action={
      <Button variant="quiet" size="sm" className="underline underline-offset-3" onClick={onClear}>
        Clear filters
      </Button>
    }
  />
);
