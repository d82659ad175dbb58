/** The room card that is open in the list. */
import { useEffect, useState } from 'react';
import { Notice } from '#renderer/cards/room/panel/CardNotices.tsx';
import { LineButton } from '#renderer/cards/senders/SenderPieces.tsx';
import type { WorkPanelProps } from '#renderer/rooms/programViews.ts';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import type { SenderCard, SenderLine } from '#shared/rooms/index.ts';
import { InboxOriginalEmail } from '../email/InboxOriginalEmail.tsx';
import { NoteButton } from '../notes/InboxNotes.tsx';
import { CHIPS_PLACE, placeOfRow, rowOfCard, type NotePlace } from '../notes/workNote.ts';
import type { WorkPanel } from './useWorkPanel.ts';
import type { OrderedWork } from './workOrder.ts';

interface OpenCardProps extends Pick<WorkPanelProps, 'renderCard'> {
  cardId: string;
  panel: WorkPanel;
}

const offersReply = ({ row }: SenderLine) =>
  [row?.main, ...(row?.more ?? [])].some((item) => item && 'action' in item && item.action === 'reply');

export function OpenCard({ cardId, panel, renderCard, sender }: OpenCardProps & { sender: SenderCard }) {
  const { key, workspaceId, results } = useRoom();
  const { inbox, programs } = api.useUtils();
  const line = sender.lines.find((one) => one.cardId === cardId);
  const card = results.find(({ id }) => id === cardId)?.record;

  // The line and the card come from two queries. Whichever is ahead has the other read again.
  const [lineAt, cardAt] = [line?.cardRevision ?? 0, card?.revision ?? -1];
  useEffect(() => {
    if (lineAt > cardAt) void programs.roomResults.invalidate(key);
    if (lineAt < cardAt) void inbox.work.invalidate({ workspaceId });
  }, [lineAt, cardAt, inbox, programs, key, workspaceId]);

  // Gmail refuses a reply whose conversation has moved on. Only a check brings the newer mail here.
  const wasNotSent = card?.workType === 'draft' && Boolean(card.error);
  const { mutate: check } = api.inbox.check.useMutation({ onSettled: () => inbox.work.invalidate() });
  useEffect(() => {
    if (wasNotSent) check({ workspaceId, kind: 'cycle' });
  }, [wasNotSent, check, workspaceId]);

  if (!card || !line) return <LoadingRows rows={1} />;
  const { rowId } = line;
  const isStale =
    card.workType === 'draft' && card.gmail?.messageId !== line.sourceMessageId && offersReply(line);
  const renew = (
    <LineButton busy={panel.actions.pending} onPress={() => panel.actions.lineAction(line, 'reply')}>
      Reply to the newer email
    </LineButton>
  );
  return (
    <div className="space-y-3">
      {renderCard(cardId, {
        emailBody: rowId
          ? (text) => (
              <InboxOriginalEmail
                workspaceId={workspaceId}
                rowId={rowId}
                fallbackText={text.trim() || null}
                senderName={sender.name}
              />
            )
          : undefined,
        rowSummary: line.summary,
        focusReply: panel.replyCard === cardId,
        asking: panel.askCard === cardId ? { onEnd: panel.endAsking } : undefined,
        onNoReply: (fieldKey, value) => panel.noReply(cardId, fieldKey, value),
      })}
      {isStale && (
        <Notice actions={renew}>
          <p>This reply answers an earlier email. Reply to the newer one to go on; your text is kept.</p>
        </Notice>
      )}
    </div>
  );
}

/** Where the open card last stood on a line. */
export function useLastPlace(cardId: string | undefined, list: OrderedWork): NotePlace {
  const [last, setLast] = useState({ cardId, place: CHIPS_PLACE });
  const place = placeOfRow(rowOfCard(cardId, list.cards), list);
  const hasMoved =
    place.section !== null && (place.section !== last.place.section || place.index !== last.place.index);
  if (cardId !== last.cardId || hasMoved) setLast({ cardId, place });
  return last.place;
}

/**
 * An open card that no line carries: its reply has just left, Gmail closed it while the owner was
 * writing, or a link led to it. It stays, with its outcome and the owner's text, until they close it.
 */
export function CardOffWork({ cardId, panel, renderCard }: OpenCardProps) {
  const { key, results } = useRoom();
  const { programs } = api.useUtils();
  useEffect(() => void programs.roomResults.invalidate(key), [programs, key]);
  const card = results.find(({ id }) => id === cardId);
  if (!card) return null;
  return (
    <article data-card-id={cardId} className="space-y-1 py-2">
      <header className="flex items-center gap-2">
        <h3 className="min-w-0 flex-1 text-body font-semibold wrap-anywhere">{card.title}</h3>
        <NoteButton onClick={() => panel.closeCard(cardId)}>Close</NoteButton>
      </header>
      {renderCard(cardId)}
    </article>
  );
}
