import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { READ_AHEAD_MS } from '#renderer/shell/screens.ts';
import { cardIsClosed, CLOSED_CARDS_PAGE, type ListedCard } from '#shared/rooms/index.ts';
import type { Room } from './roomContext.ts';

const NONE: readonly ListedCard[] = [];

/** The card after which the next page of closed ones begins; undefined when there is none. */
function endOfPage(cards: readonly ListedCard[]): { id: string; at: string } | undefined {
  const closed = cards
    .filter(({ record }) => cardIsClosed(record.status))
    .toSorted((a, b) => b.at.localeCompare(a.at) || b.id.localeCompare(a.id));
  const last = closed[CLOSED_CARDS_PAGE - 1];
  return last && { id: last.id, at: last.at };
}

/**
 * The cards that the room lists by itself, read again and again, with what the owner has asked for besides: older pages,
 * and cards that a link or a tab names.
 */
export function useRoomCards(key: Room['key'], refetchInterval: number, namedIds: readonly string[]) {
  const listing = api.programs.roomResults.useQuery(key, { refetchInterval, staleTime: READ_AHEAD_MS });
  const listed = listing.data ?? NONE;
  const [opened, setOpened] = useState<string[]>([]);
  const ids = [...opened, ...namedIds].filter((id) => listed.every((card) => card.id !== id));
  const named = api.programs.roomResultsById.useQuery(
    { ...key, ids },
    { enabled: listing.isSuccess && ids.length > 0, refetchInterval },
  );
  const [initialCursor, setInitialCursor] = useState<{ id: string; at: string }>();
  const older = api.programs.olderRoomResults.useInfiniteQuery(key, {
    enabled: initialCursor !== undefined,
    initialCursor,
    getNextPageParam: endOfPage,
  });
  // A card that has been reopened stands in the listing as it is now.
  const all = [...(older.data?.pages.flat() ?? NONE), ...(named.data ?? NONE), ...listed];
  const next = endOfPage(listed);
  return {
    results:
      all.length === listed.length ? listed : [...new Map(all.map((card) => [card.id, card])).values()],
    /** Undefined when all cards are there. */
    showOlder: (initialCursor ? older.hasNextPage : next)
      ? () => (initialCursor ? void older.fetchNextPage() : setInitialCursor(next))
      : undefined,
    /** For one that may be too old to be listed. */
    readCard: (id: string) => setOpened((known) => (known.includes(id) ? known : [...known, id].slice(-20))),
  };
}
