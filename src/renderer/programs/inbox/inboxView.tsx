/*
 * Hands the room shell the Inbox's screens, and a read-ahead that fills the query cache before the
 * panel is drawn.
 */
import type { ProgramView } from '#renderer/rooms/programViews.ts';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { InboxGmailSettings } from './InboxGmailSettings.tsx';
import { InboxHomeSenderCard } from './InboxHomeSenderCard.tsx';
import { InboxWorkPanel } from './work/InboxWorkPanel.tsx';

const Settings = () => <InboxGmailSettings workspaceId={useRoom().workspaceId} />;

/** What the Inbox adds to its room and to Home. */
export const inboxView: ProgramView = {
  WorkPanel: InboxWorkPanel,
  // Nobody waits for the prefetch, and a failed one does not throw.
  readAhead: (utils, { workspaceId }) => void utils.inbox.work.prefetch({ workspaceId }),
  Settings,
  HomeSenderCard: InboxHomeSenderCard,
};
