import { createStore } from 'zustand';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import { mergeMentions, readDraft, storeDraft, type Draft } from '#renderer/chat/session/useDraft.ts';
import { aboutCardKey, roomDraftKey, type RoomKey } from '#renderer/shell/unsentWork.ts';

/** `about`: the card that was open when it was typed. */
type RoomText = Draft & { about?: string | undefined };

/** The next message to a room. It outlasts the window; and typing draws nothing but the composer again. */
export function createRoomDraft(room: RoomKey) {
  const key = roomDraftKey(room);
  const read = (from: string): RoomText => readDraft(from);
  const store = createStore(() => read(key));
  store.subscribe((draft) => storeDraft(key, draft));
  let openCard: string | undefined;
  return {
    store,
    setInput: (content: string) => store.setState({ content, about: openCard }),
    /** What was typed about one card waits there when another is opened: it must not be sent about that one. */
    turnTo(card: string | undefined): void {
      openCard = card;
      if (!card) return;
      const { content, about } = store.getState();
      if (content !== '' && (!about || about === card)) return;
      if (content !== '' && about) storeDraft(aboutCardKey(room, about), store.getState());
      else if (localStorage.getItem(aboutCardKey(room, card)) === null) return;
      store.setState({ ...read(aboutCardKey(room, card)), about: card });
      localStorage.removeItem(aboutCardKey(room, card));
    },
    addMentions: (more: Mention[]) =>
      store.setState(({ mentions }) => ({ mentions: mergeMentions(mentions, more) })),
    dropMention: ({ type, id }: Pick<Mention, 'type' | 'id'>) =>
      store.setState(({ mentions }) => ({
        mentions: mentions.filter((other) => other.type !== type || other.id !== id),
      })),
    /** What was typed or mentioned while it was on its way stays. */
    clearSent: (sent: { content: string; mentions?: Mention[] }) =>
      store.setState(({ content, mentions }) => ({
        content: content === sent.content ? '' : content,
        mentions: mentions.filter((mention) => !sent.mentions?.includes(mention)),
      })),
  };
}

export type RoomDraft = ReturnType<typeof createRoomDraft>;
