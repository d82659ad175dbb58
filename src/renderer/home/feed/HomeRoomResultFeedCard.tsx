/*
 * Picks the work card of a room when those cards are enabled and the payload parses with a
 * programId, and otherwise the standard card.
 */
import { homeFeedCardKey } from '#shared/home/index.ts';
import { roomResultSchema } from '#shared/rooms/index.ts';
import { useHomeRoomWorkCardsEnabled } from '../work/homeDisplay.ts';
import { HomeRoomWorkCard } from '../work/HomeRoomWorkCard.tsx';
import { StandardPublisherFeedCard, type FeedCardProps } from './StandardPublisherFeedCard.tsx';

/** A room's card, to be worked on where it stands. */
export function HomeRoomResultFeedCard(props: FeedCardProps) {
  const { id, payload } = props.item;
  const isEnabled = useHomeRoomWorkCardsEnabled();
  const programId = isEnabled ? roomResultSchema.safeParse(payload).data?.programId : undefined;
  // Built before the choice, since it serves both as the result and as the work card's fallback.
  const standard = <StandardPublisherFeedCard {...props} />;
  if (!programId) return standard;
  return (
    <HomeRoomWorkCard
      programId={programId}
      resultId={id}
      openHref={`/programs/${encodeURIComponent(programId)}?result=${encodeURIComponent(id)}`}
      homeCardKey={homeFeedCardKey(props.item)}
      fallback={standard}
    />
  );
}
