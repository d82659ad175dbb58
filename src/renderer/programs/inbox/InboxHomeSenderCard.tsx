import { useNavigate } from 'react-router';
import { ProgramSenderCard } from '#renderer/cards/senders/ProgramSenderCard.tsx';
import type { HomeSenderCardProps } from '#renderer/rooms/programViews.ts';
import { homeSenderLines, type SenderLine } from '#shared/rooms/index.ts';
import { InboxFailedNote, NoteButton } from './notes/InboxNotes.tsx';
import { rowOfCard } from './notes/workNote.ts';
import { roomPath, useInboxLineActions } from './useInboxLineActions.tsx';
import { useInboxWork } from './useInboxWork.ts';

/** These answer with a panel or a note, for which Home has no place. */
const inRoomOnly = (action: string) => /^(?:ask$|save_knowledge$|room_link:)/.test(action);

function homeInboxLine(line: SenderLine): SenderLine {
  const { row } = line;
  if (!row) return line;
  const losesMain = row.main !== null && 'action' in row.main && inRoomOnly(row.main.action);
  const reply = losesMain
    ? row.more.find(({ action }) => action === 'reply' || action === 'open_reply')
    : undefined;
  const main = losesMain ? (reply ? { action: reply.action, label: reply.label } : null) : row.main;
  return {
    ...line,
    row: { ...row, main, more: row.more.filter((item) => item !== reply && !inRoomOnly(item.action)) },
  };
}

/** One sender's mail that needs the owner, on Home. Whatever needs more room leads into the room. */
export function InboxHomeSenderCard({
  workspaceId,
  programId,
  senderKey,
  route = roomPath(programId),
}: HomeSenderCardProps) {
  const navigate = useNavigate();
  const open = (cardId: string | null, reply = '') =>
    void navigate(cardId ? `${route}?result=${encodeURIComponent(cardId)}${reply}` : `${route}?wall=queue`);
  const { actions, failure, dismissFailure, undo, markSender, undoSender } = useInboxLineActions(
    workspaceId,
    programId,
    {
      onReplyOpen: (cardId) => open(cardId, '&reply=1'),
      onReplyElsewhere: ({ cardId }) => open(cardId, '&reply=1'),
      onSchedule: () => void navigate(`${route}?panel=direvi`),
    },
  );

  const whole = useInboxWork(workspaceId).data?.view.cards.find((card) => card.senderKey === senderKey);
  const lines = whole ? homeSenderLines(whole).map(homeInboxLine) : [];
  if (!whole || lines.length === 0) return null;
  const sender = { ...whole, lines, visibleLines: lines.length, markRead: null };
  const others = whole.lines.length - lines.length;
  const failed = failure && <InboxFailedNote failure={failure} onClose={dismissFailure} />;
  const failedRow = failure && (failure.rowId ?? rowOfCard(failure.cardId, [sender]));

  return (
    <ProgramSenderCard
      {...{ sender, actions, undo }}
      emphasis="needs_you"
      workSessionId={null}
      openCardId={null}
      onToggleCard={open}
      onMarkSender={(markRead) => markSender(sender, markRead)}
      onUndo={undoSender}
      headerNote={failed}
      lineNote={failedRow ? { rowId: failedRow, node: failed } : undefined}
      footer={
        others > 0 && (
          <NoteButton onClick={() => open(null)}>
            +{others} more from {whole.name}
          </NoteButton>
        )
      }
    />
  );
}
