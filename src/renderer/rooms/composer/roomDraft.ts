import { createStore } from 'zustand';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import {
  createSuggesting,
  mergeMentions,
  readDraft,
  storeDraft,
  type Draft,
} from '#renderer/chat/session/useDraft.ts';
import {
  aboutCardKey,
  keepUnsent,
  readUnsent,
  roomDraftKey,
  type RoomKey,
} from '#renderer/shell/unsentWork.ts';

/** `about`: the card that was open when it was typed. */
type RoomText = Draft & { about?: string | undefined };

type MentionKey = Pick<Mention, 'type' | 'id'>;
const isNot = (one: MentionKey) => (other: MentionKey) => other.type !== one.type || other.id !== one.id;

/** The next message to a room. It outlasts the window; and typing draws nothing but the composer again. */
export function createRoomDraft(room: RoomKey) {
  const key = roomDraftKey(room);
  const read = (from: string): RoomText => readDraft(from);
  const store = createStore(() => read(key));
  store.subscribe((draft) => storeDraft(key, draft));
  let openCard: string | undefined;
  const withSuggestion = createSuggesting();
  const setInput = (content: string) => store.setState({ content, about: openCard });
  return {
    store,
    /** What is stored counts for a new visit: the owner may have signed out, or emptied the room. */
    reread: () => store.setState(read(key), true),
    setInput,
    suggest: (text: string) => setInput(withSuggestion(store.getState().content, text)),
    /** What was typed about one card waits there when another is opened: it must not be sent about that one. */
    turnTo(card: string | undefined): void {
      openCard = card;
      if (!card) return;
      const { content, about } = store.getState();
      if (content !== '' && (!about || about === card)) return;
      if (content !== '' && about) storeDraft(aboutCardKey(room, about), store.getState());
      else if (readUnsent(aboutCardKey(room, card)) === undefined) return;
      store.setState({ ...read(aboutCardKey(room, card)), about: card });
      keepUnsent(aboutCardKey(room, card), undefined);
    },
    /** The open card is closed: what was typed about it waits there, and is not for the whole room. */
    leaveCard(): void {
      const { about, content } = store.getState();
      if (!about || content === '') return;
      storeDraft(aboutCardKey(room, about), store.getState());
      store.setState({ content: '', mentions: [], excludedContextIds: [], about: undefined });
    },
    /** The owner has said that it is for the whole room. */
    turnToRoom: () => store.setState({ about: undefined }),
    addMentions: (more: Mention[]) =>
      store.setState(({ mentions }) => ({ mentions: mergeMentions(mentions, more) })),
    dropMention: (mention: MentionKey) =>
      store.setState(({ mentions }) => ({ mentions: mentions.filter(isNot(mention)) })),
    /** What was typed or mentioned while it was on its way stays. */
    clearSent(sent: Pick<RoomText, 'content' | 'about'> & { mentions?: Mention[] }): void {
      store.setState(({ content, mentions }) => ({
        content: content === sent.content ? '' : content,
        mentions: mentions.filter((mention) => sent.mentions?.every(isNot(mention)) ?? true),
      }));
      // If another card was opened meanwhile, it waits at its own, and must not be sent twice.
      const waiting = sent.about && aboutCardKey(room, sent.about);
      if (waiting && readDraft(waiting).content === sent.content) keepUnsent(waiting, undefined);
    },
  };
}

export type RoomDraft = ReturnType<typeof createRoomDraft>;

const drafts = new Map<string, RoomDraft>();

/** The same for every visit to a room: what is sent or read meanwhile must reach the composer that is shown by then. */
export function roomDraftOf(room: RoomKey): RoomDraft {
  const key = roomDraftKey(room);
  const draft = drafts.get(key) ?? createRoomDraft(room);
  drafts.set(key, draft);
  draft.reread();
  return draft;
}
