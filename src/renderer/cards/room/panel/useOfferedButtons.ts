import { useEffect, useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { CardPanel } from './useCardPanel.ts';

/** Has the room think of buttons for the open card, once for each time that it is opened. */
export function useOfferedButtons({ address, edits, view }: CardPanel): void {
  const { client, programs } = api.useUtils();
  const { workspaceId, programId, id: cardId } = address;
  const { revision } = edits.card;
  const { locked } = view;
  const offeredTo = useRef<string>(undefined);
  // Each revision tries again until there are some: a reply may still be under way.
  useEffect(() => {
    if (locked || offeredTo.current === cardId) return;
    const room = { workspaceId, programId };
    client.programs.offerCardActions
      .mutate({ ...room, cardId })
      .then((isOffered) => {
        if (!isOffered) return;
        offeredTo.current = cardId;
        return programs.roomResults.invalidate(room);
      })
      // The card does without them, and the main process has logged why.
      .catch(() => {});
  }, [client, programs, workspaceId, programId, cardId, revision, locked]);
}
