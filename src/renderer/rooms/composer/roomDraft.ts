import { createStore } from 'zustand';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import { mergeMentions, readDraft, storeDraft } from '#renderer/chat/session/useDraft.ts';
import { roomDraftKey, type RoomKey } from '#renderer/shell/unsentWork.ts';

/** The next message to a room. It outlasts the window; and typing draws nothing but the composer again. */
export function createRoomDraft(room: RoomKey) {
  const key = roomDraftKey(room);
  const store = createStore(() => readDraft(key));
  store.subscribe((draft) => storeDraft(key, draft));
  return {
    store,
    setInput: (content: string) => store.setState({ content }),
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
