/*
 * Chooses what the channels tab shows: the view's own component, the email intake settings, or a
 * text that there is no channel yet.
 */
import { Radio } from 'lucide-react';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { useRoom } from '../../screen/roomContext.ts';
import { useRoomEmailChannel } from '../../wall/useRoomEmailChannel.ts';
import { PaneLoading } from '../paneParts.tsx';
import { RoomEmailIntakeSettings } from './RoomEmailIntakeSettings.tsx';

/** How people reach the room from outside. A program may bring its own view of that. */
export function RoomChannelsTab() {
  const { program, workspaceId, view } = useRoom();
  const email = useRoomEmailChannel(program, workspaceId);
  // Waiting here keeps the empty state from appearing before the kind of channel is known.
  if (!email) return <PaneLoading />;
  // The view's own component wins whatever the kind. Without one, any kind but `expense_intake`
  // leaves `Body` undefined.
  const Body = view.Channels ?? (email.kind === 'expense_intake' ? RoomEmailIntakeSettings : undefined);
  return Body ? (
    <div data-channel={email.kind} className="space-y-6 p-4 text-ui">
      <Body />
    </div>
  ) : (
    <EmptyState
      icon={Radio}
      title="No channels for this room yet"
      text="A channel lets people reach this room from outside Tavrin, such as by email. Email works in the RFP room and accounting rooms today."
    />
  );
}
