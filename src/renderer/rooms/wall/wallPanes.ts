import type { ComponentType } from 'react';
import { RoomActivityTab } from '../details/activity/RoomActivityTab.tsx';
import { RoomChannelsTab } from '../details/channels/RoomChannelsTab.tsx';
import { ReviewDigest, type DeliverableProps } from './reviews/ReviewDigest.tsx';

/** What the wall shows and does not draw itself. All of it can use `useRoom`; a tab without its pane is hidden. */
interface WallPanes {
  Activity?: ComponentType;
  Channels?: ComponentType;
  /** Above the cards. */
  WorkHeader?: ComponentType;
  /** A briefing or a clearance of the latest review, as a row under the open cards. */
  Deliverable?: ComponentType<DeliverableProps>;
}

export const wallPanes: WallPanes = {
  Activity: RoomActivityTab,
  Channels: RoomChannelsTab,
  Deliverable: ReviewDigest,
  // panes
};
