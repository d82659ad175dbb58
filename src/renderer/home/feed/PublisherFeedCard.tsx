import { lazy } from 'react';
import { homeFeedCardKey } from '#shared/home/index.ts';
import { KnowledgeGapCard, readKnowledgeGap } from './KnowledgeGapCard.tsx';
import { NeedsYouEmailCard } from './NeedsYouEmailCard.tsx';
import { StandardPublisherFeedCard, type FeedCardProps } from './StandardPublisherFeedCard.tsx';

// The rooms' cards bring their drafts, forms and mails along. Many days have none.
const ProgramWorkHomeCard = lazy(async () => ({
  default: (await import('../work/ProgramWorkHomeCard.tsx')).ProgramWorkHomeCard,
}));
const HomeRoomResultFeedCard = lazy(async () => ({
  default: (await import('./HomeRoomResultFeedCard.tsx')).HomeRoomResultFeedCard,
}));

/** The card that fits the item. A record that cannot be read still shows what every item has. */
export function PublisherFeedCard(props: FeedCardProps) {
  const { item, surface } = props;
  const { recordType, payload, createdAt } = item;
  const isOnHome = surface === 'home';
  const gap = recordType === 'knowledge_gap' ? readKnowledgeGap(payload) : undefined;
  if (gap) {
    return (
      <KnowledgeGapCard
        gap={gap}
        time={createdAt}
        {...(isOnHome && { homeCardKey: homeFeedCardKey(item) })}
      />
    );
  }
  if (recordType === 'email_triage') return <NeedsYouEmailCard {...props} />;
  if (recordType === 'program_work_session') {
    const projection = item.programWorkProjection ?? item.programWork?.[0];
    if (projection) {
      return (
        <ProgramWorkHomeCard projection={projection} surface={surface ?? 'program'} roomCard={isOnHome} />
      );
    }
    if (item.programWork) return null;
  }
  if (recordType === 'room_result' && isOnHome) return <HomeRoomResultFeedCard {...props} />;
  return <StandardPublisherFeedCard {...props} />;
}
