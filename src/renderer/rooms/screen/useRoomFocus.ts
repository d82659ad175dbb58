import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLocation, useNavigationType, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { cardIsClosed } from '#shared/rooms/index.ts';
import type { Room } from './roomContext.ts';

type DocumentTarget = Parameters<Room['setDocumentTarget']>[0];

/**
 * What the owner is looking at, and with it what the next message is about: at first `firstCard`, which the owner was
 * writing about when they left the room.
 */
export function useRoomFocus(
  room: Pick<Room, 'key' | 'session' | 'results' | 'wall' | 'moduleActive'> & {
    readCard: (id: string) => void;
  },
  firstCard: string | undefined,
) {
  const { key, results, wall } = room;
  const [activeItem, setActiveItem] = useState<string>();
  const [cardId, setCardId] = useState(firstCard);
  const [document, setDocument] = useState<DocumentTarget>();
  const queue = api.programs.roomQueueState.useQuery(key, { enabled: room.session !== undefined });

  const openResult: Room['openResult'] = ({ kind, id }) => {
    setActiveItem(`${kind}:${id}`);
    setCardId(kind === 'record' ? id : undefined);
    if (kind !== 'record') return;
    room.readCard(id);
    setDocument(undefined);
    wall.selectTab('queue');
  };

  // Links from other screens name a card or a review.
  const [params] = useSearchParams();
  const [linkedCard, linkedReview] = [params.get('result'), params.get('workSession')];
  const { key: visit } = useLocation();
  // The room rewrites its own address in place, which is no link.
  const isRewritten = useNavigationType() === 'REPLACE';
  const followed = useRef<string>(null);
  const follow = useEffectEvent(() => {
    const link = linkedCard ?? linkedReview;
    if (isRewritten && link === followed.current) return;
    followed.current = link;
    if (linkedCard) openResult({ kind: 'record', id: linkedCard });
    else if (linkedReview) wall.selectTab('queue');
  });
  // eslint-disable-next-line react/set-state-in-effect -- the address changes from outside
  useEffect(() => follow(), [visit]);

  return {
    activeItem,
    // A finished card stays open to be read. What is written next is for the room.
    card: results.find(({ id, record }) => id === cardId && !cardIsClosed(record.status)),
    document,
    openResult,
    closeResult(): void {
      setActiveItem(undefined);
      setCardId(undefined);
    },
    clearTargets(): void {
      setCardId(undefined);
      setDocument(undefined);
    },
    setDocumentTarget(target: DocumentTarget): void {
      setDocument(target);
      if (target) setCardId(undefined);
    },
    openWork(): void {
      const first = results.find(
        ({ record }) => record.status !== 'completed' && record.status !== 'deferred',
      );
      if (first && !room.moduleActive) openResult(first);
      else wall.selectTab('queue');
    },
    openAttention(itemId: string): void {
      setActiveItem(itemId);
      if (queue.data?.adopted && itemId.startsWith('gate:')) {
        wall.selectTab('queue');
        return;
      }
      wall.setOpen(false);
      requestAnimationFrame(() => {
        const waiting =
          window.document.querySelector(`[data-waiting-card="${CSS.escape(itemId)}"]`) ??
          window.document.querySelector('[data-waiting-card]');
        waiting?.scrollIntoView({ block: 'center', behavior: 'smooth' });
      });
    },
  };
}

export type RoomFocus = ReturnType<typeof useRoomFocus>;
