import { useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { homeSenderLines } from '#shared/rooms/index.ts';
import { ProgramSenderCard } from './ProgramSenderCard.tsx';
import { useSenderCardActions } from './useSenderCardActions.tsx';

interface ProgramSenderHomeCardProps {
  workspaceId: string;
  programId: string;
  senderKey: string;
  /** Of the room, where it is not the usual one. */
  route?: string;
}

/** What one sender of a room's newest review needs of the owner. Its cards open in the room. */
export function ProgramSenderHomeCard({ senderKey, route, ...room }: ProgramSenderHomeCardProps) {
  const navigate = useNavigate();
  const roomRoute = route ?? `/programs/${encodeURIComponent(room.programId)}`;
  const open = async (cardId: string | null) =>
    navigate(`${roomRoute}?${cardId ? `result=${encodeURIComponent(cardId)}` : 'wall=queue'}`);
  const list = useSenderCardActions(room, undefined, ({ cardId }) => open(cardId));
  const view = list.query.data;
  const sender = view?.cards.find((card) => card.senderKey === senderKey);
  const lines = sender ? homeSenderLines(sender) : [];
  if (!view || !sender || lines.length === 0) return null;

  const more = sender.lines.length - lines.length;
  return (
    <div>
      <ProgramSenderCard
        sender={{ ...sender, lines, visibleLines: lines.length, markRead: null }}
        workSessionId={view.workSessionId}
        openCardId={null}
        onToggleCard={(cardId) => void open(cardId)}
        actions={list.actions}
        undo={null}
        onMarkSender={(markRead) => list.markSender(senderKey, markRead)}
        onUndo={list.undoMark}
        emphasis="needs_you"
        footer={
          more > 0 && (
            <Button size="sm" variant="quiet" onClick={() => void open(null)}>
              +{more} more from {sender.name}
            </Button>
          )
        }
      />
      {list.error && (
        <p role="alert" className="px-4 pb-3 text-ui text-failed-ink">
          {list.error}
        </p>
      )}
      {list.confirmation}
    </div>
  );
}
