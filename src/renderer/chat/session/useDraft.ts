import { useEffect, useMemo, useRef, useState, type SetStateAction } from 'react';
import { createStore, useStore } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { draftKey, keepUnsent, readUnsent, sendingKey, sendingLeft } from '#renderer/shell/unsentWork.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { Mention } from '../composer/mentions.ts';

/** What stands in the composer. */
export interface Draft {
  content: string;
  mentions: Mention[];
  excludedContextIds: string[];
}

const EMPTY: Draft = { content: '', mentions: [], excludedContextIds: [] };

export function readDraft(key: string): Draft {
  try {
    const stored: unknown = JSON.parse(readUnsent(key) ?? 'null');
    return isRecord(stored) ? { ...EMPTY, ...stored } : EMPTY;
  } catch {
    return EMPTY;
  }
}

export function storeDraft(key: string, draft: Draft, mayStore = true): void {
  const isEmpty = draft.content === '' && draft.mentions.length === 0;
  keepUnsent(key, isEmpty ? undefined : JSON.stringify(draft), mayStore);
}

const merge = <Item>(items: Item[], more: Item[], idOf: (item: Item) => string): Item[] => {
  const known = new Set(items.map(idOf));
  const added = more.filter((item) => !known.has(idOf(item)));
  return added.length > 0 ? [...items, ...added] : items;
};

export const mergeMentions = (known: Mention[], more: Mention[]) =>
  merge(known, more, ({ type, id }) => `${type}:${id}`);

/** Adds a suggestion to what the owner has typed, in place of the one before it while that stands there unchanged. */
export function createSuggesting() {
  let [own, shown] = ['', ''];
  return (content: string, suggestion: string): string => {
    if (content !== shown) own = content.trim();
    shown = own ? `${own}\n\n${suggestion}` : suggestion;
    return shown;
  };
}

/** Puts a draft before what was typed after it. */
const before = (draft: Draft) => (typed: Draft) => ({
  content: [draft.content, typed.content].filter((text) => text.trim() !== '').join('\n\n'),
  mentions: mergeMentions(typed.mentions, draft.mentions),
  excludedContextIds: merge(typed.excludedContextIds, draft.excludedContextIds, (id) => id),
});

/** Shared by all screens: what comes late to one that the owner has left must reach the one that shows the chat now. */
const drafts = createStore<Record<string, Draft>>(() => ({}));
const screens = new Set<object>();

/** Of a message on its way, beside the draft: by it the main process finds the message. */
interface Sending extends Draft {
  to?: { workspaceId: string; sessionId: string | null; sentAt: string };
}

const takingUp = new Set<string>();

/**
 * What was on its way when the window before this one ended is offered again, unless it has arrived: whoever finds it in
 * the composer sends it a second time.
 */
async function takeUpSending(
  hasArrived: (message: NonNullable<Sending['to']> & { content: string }) => Promise<boolean>,
) {
  const left = sendingLeft().filter(({ key }) => !takingUp.has(key));
  for (const { key } of left) takingUp.add(key);
  for (const { key, draft } of left) {
    const { to, ...sent }: Sending = readDraft(key);
    const isThere =
      to !== undefined && (await hasArrived({ ...to, content: sent.content }).catch(() => false));
    if (!isThere) {
      const next = before(sent)(drafts.getState()[draft] ?? readDraft(draft));
      drafts.setState({ [draft]: next });
      storeDraft(draft, next);
    }
    keepUnsent(key, undefined);
    takingUp.delete(key);
  }
}

/** What is stored counts for a new visit: the owner may have signed out meanwhile. */
function beginVisit(): object {
  if (screens.size === 0) drafts.setState({}, true);
  return {};
}

/**
 * The next message while it is written. Each chat has its own, and so has the chat that is not begun yet. They
 * outlast the window, except those of incognito chats, which are never stored.
 */
export function useDraft(activeSessionId: string | null, pinnedId: string | undefined) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const [screen] = useState(beginVisit);
  useEffect(() => {
    screens.add(screen);
    void takeUpSending((message) => utils.client.chat.hasArrived.query(message));
    return () => void screens.delete(screen);
  }, [screen, utils]);
  const shownKey = draftKey(workspaceId, activeSessionId);
  const stored = useMemo(() => readDraft(shownKey), [shownKey]);
  const { content, mentions, excludedContextIds } = useStore(drafts, (all) => all[shownKey]) ?? stored;
  const setAside = useRef(EMPTY);

  const actions = useMemo(() => {
    /** Asked when a change is made, not when it was drawn: a chat may have been opened in the same step. */
    const shownChat = () => pinnedId ?? useUIStore.getState().activeChatSessionId;
    const read = (sessionId: string | null): Draft => {
      const key = draftKey(workspaceId, sessionId);
      return drafts.getState()[key] ?? readDraft(key);
    };
    /** A chat that the list does not know yet may be an incognito one; that of a screen never is. */
    function mayStore(sessionId: string | null): boolean {
      const session = utils.chat.listSessions.getData({ workspaceId })?.find(({ id }) => id === sessionId);
      return sessionId === null || sessionId === pinnedId || session?.incognito === false;
    }
    /** Answers with what stood there. */
    function change(sessionId: string | null, next: (draft: Draft) => Draft): Draft {
      const key = draftKey(workspaceId, sessionId);
      const known = read(sessionId);
      const draft = next(known);
      drafts.setState({ [key]: draft });
      storeDraft(key, draft, mayStore(sessionId));
      return known;
    }
    const setter =
      <Field extends keyof Draft>(field: Field) =>
      (value: SetStateAction<Draft[Field]>, sessionId = shownChat()) =>
        void change(sessionId, (draft) => ({
          ...draft,
          [field]: typeof value === 'function' ? value(draft[field]) : value,
        }));
    const setInput = setter('content');
    const withSuggestion = createSuggesting();
    const takeSetAside = () => {
      const draft = setAside.current;
      setAside.current = EMPTY;
      return draft;
    };
    return {
      /** As it is now, drawn or not. */
      readInput: (sessionId: string | null) => read(sessionId).content,
      setInput,
      suggest: (text: string) => setInput((typed) => withSuggestion(typed, text)),
      setMentions: setter('mentions'),
      setExcludedContextIds: setter('excludedContextIds'),
      /** Into the chat that is shown, or another one. */
      addMentions: (more: Mention[], sessionId = shownChat()) =>
        void change(sessionId, (draft) => ({ ...draft, mentions: mergeMentions(draft.mentions, more) })),
      /** Puts back into its chat what could not be sent. What was typed meanwhile stays, after it. */
      giveBack: (draft: Draft, sessionId: string | null) => void change(sessionId, before(draft)),
      /** Until the answered function is called, a window that ends does not take the message along. */
      keepSending(draft: Draft, sessionId: string | null): () => void {
        const key = sendingKey(workspaceId, sessionId);
        const sending: Sending = {
          ...draft,
          to: { workspaceId, sessionId, sentAt: new Date().toISOString() },
        };
        if (mayStore(sessionId)) storeDraft(key, sending);
        return () => keepUnsent(key, undefined);
      },
      forget: (sessionId: string) => void change(sessionId, () => EMPTY),
      /** A message from elsewhere begins a chat: what the owner had begun to write there waits meanwhile. */
      borrow(message: string): void {
        setAside.current = change(null, () => ({ ...EMPTY, content: message }));
      },
      endBorrowing: () => void change(null, before(takeSetAside())),
      /** The chat that was not begun is this one now. */
      moveTo: (sessionId: string) => void change(sessionId, before(change(null, takeSetAside))),
    };
  }, [utils, workspaceId, pinnedId]);

  return { input: content, mentions, excludedContextIds, ...actions };
}
