import { useCallback, useMemo, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { usePart } from '#renderer/ui/usePart.ts';
import { feedItemBand } from '#shared/feed/index.ts';
import {
  composeHomeSurface,
  expandProgramWorkItems,
  type FeedPage,
  type HomeEntry,
  type HomeFeedItem,
  type HomeSelection,
} from '#shared/home/index.ts';
import { bodiesOf, loadBodies } from '../decisions/cardBodies.ts';
import { useDecisionStack } from '../decisions/useDecisionStack.ts';
import { rowOf, type StreamRow } from '../feed/streamEntries.ts';

const PAGE_SIZE = 50;
/** The furthest page that can be asked for. */
const MOST_PAGES = 11;
const POLL_MS = 30_000;

interface PageResult {
  data: FeedPage | undefined;
  error: { message: string } | null;
  isPending: boolean;
}

function joinPages(pages: readonly PageResult[]) {
  // Between two answers a card may have moved to another page.
  const items = new Map(pages.flatMap(({ data }) => data?.items ?? []).map((item) => [item.id, item]));
  const last = pages.at(-1);
  return {
    items: [...items.values()],
    error: pages.find(({ error }) => error)?.error ?? null,
    isLoading: pages[0]?.isPending ?? true,
    isLoadingMore: pages.length > 1 && last?.isPending === true,
    hasMore: last?.data?.hasMore === true && pages.length < MOST_PAGES,
  };
}

/** The feed's cards, as many pages as were asked for. */
function useFeedPages(workspaceId: string) {
  const [count, setCount] = useState(1);
  const pages = api.useQueries(
    (procedures) =>
      Array.from({ length: count }, (_, page) =>
        procedures.feed.listItems(
          { workspaceId, surface: 'home', limit: PAGE_SIZE, offset: page * PAGE_SIZE },
          { refetchInterval: POLL_MS, staleTime: 0 },
        ),
      ),
    { combine: joinPages },
  );
  return { ...pages, loadMore: useCallback(() => setCount((now) => now + 1), []) };
}

/** Cards show what they are about in many ways, so they load while the first ones are read. */
const loadFeedStream = async () => (await import('../feed/PulseFeedStream.tsx')).PulseFeedStream;
/** The cards of decisions bring every kind of question that an agent may ask. */
const loadDecisionCard = async () => (await import('../decisions/DecisionCardView.tsx')).DecisionCardView;

const isParked = ({ band, severity }: HomeFeedItem) => band === 'low' && severity !== 'critical';

/** All that Home could show, and what of it the owner sees at first. */
export function useHomeSurface(workspaceId: string) {
  const stack = useDecisionStack();
  const feed = useFeedPages(workspaceId);
  const { feed: feedCache } = api.useUtils();
  const { data: programs, isPending: isNaming } = api.programs.list.useQuery({ workspaceId });
  const { data } = stack;
  const { items: feedItems } = feed;
  const hasDecisions = Boolean(data?.cards.length);
  const view = usePart('decision card', loadDecisionCard, hasDecisions);
  const needed = bodiesOf(data?.cards ?? []);
  const bodies = usePart(`card bodies ${needed.join()}`, () => loadBodies(needed), needed.length > 0);
  const stream = usePart('feed stream', loadFeedStream);
  const isDrawing = (hasDecisions && view.isPending) || (needed.length > 0 && bodies.isPending);
  // What can't be drawn yet has not come yet.
  const [cards, setCards] = useState<NonNullable<typeof data>['cards']>();
  if (!isDrawing && cards !== data?.cards) setCards(data?.cards);
  const isLoading = stack.isLoading || feed.isLoading || isNaming || stream.isPending || isDrawing;
  // The first decision may come while the owner is at the list, which must not go for it.
  const [isReady, setReady] = useState(false);
  if (!isLoading && !isReady) setReady(true);

  const surface = useMemo(() => {
    const items = expandProgramWorkItems(feedItems);
    const compose = (budgeted: boolean) =>
      composeHomeSurface(
        cards ?? [],
        items.filter((item) => !isParked(item)),
        {
          programs: programs ?? [],
          budgeted,
        },
      );
    const rowsOf = ({ selected }: HomeSelection<HomeEntry>): StreamRow[] =>
      selected.map(({ id, value, critical, score }) =>
        rowOf({ id, value, band: critical ? 'needs_you' : feedItemBand(score) }),
      );
    const [few, all] = [compose(true), compose(false)];
    return {
      few: { selection: few, rows: rowsOf(few) },
      all: { selection: all, rows: rowsOf(all) },
      parked: items
        .filter(isParked)
        .map((item) => rowOf({ id: item.id, value: { type: 'feed', item }, band: 'low' })),
    };
  }, [cards, feedItems, programs]);

  return {
    ...surface,
    stack,
    feed,
    /** Nothing that comes later changes the order of what is shown. */
    isReady,
    DecisionCardView: view.data,
    FeedStream: stream.data,
    error: stack.error ?? feed.error ?? view.error ?? stream.error,
    retry() {
      stack.onResolved();
      void feedCache.listItems.invalidate();
      if (view.error) void view.refetch();
      if (stream.error) void stream.refetch();
    },
  };
}
