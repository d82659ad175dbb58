/** What the owner has typed and not sent. It is kept in the window's storage, so the window must forget it too. */
import { useMemo, type SetStateAction } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { useActiveProjectId } from './uiStore.ts';

export interface CardContent {
  draft: string;
  values: Readonly<Record<string, string>>;
}

/** What the owner has changed and not saved, and the card that they started from. */
export interface UnsavedEdits extends CardContent {
  revision: number;
  base: CardContent;
}

export interface RoomKey {
  workspaceId: string;
  programId: string;
}

/**
 * By card id. It stands outside the cards, so that closing one, leaving the room or quitting loses no
 * word. A card without an entry simply shows what is stored.
 */
export const useDraftCache = create<Partial<Record<string, UnsavedEdits & RoomKey>>>()(
  persist(() => ({}), { name: 'card-edits' }),
);

/** By storage key: what must not be stored, or found no room there. It lasts as long as the window. */
const inWindow = create<Partial<Record<string, string>>>(() => ({}));

export const forgetFieldTexts = (): void => inWindow.setState({}, true);

export const readUnsent = (key: string): string | undefined =>
  localStorage.getItem(key) ?? inWindow.getState()[key];

/** Nothing is kept of a text that is undefined, and nothing outside the window of one that `mayStore` is not said of. */
export function keepUnsent(key: string, text: string | undefined, mayStore = true): void {
  // First, so that an older text does not come back when the new one finds no room.
  localStorage.removeItem(key);
  try {
    if (mayStore && text !== undefined) localStorage.setItem(key, text);
  } catch {
    // It stays in the window.
  }
  inWindow.setState({ [key]: localStorage.getItem(key) === null ? text : undefined });
}

const forgetUnsent = (start: string): void => {
  for (const key of [...Object.keys(localStorage), ...Object.keys(inWindow.getState())])
    if (key.startsWith(start)) keepUnsent(key, undefined);
};

const useUnsent = (field: string) => {
  const key = draftKey(useActiveProjectId(), field);
  return [key, inWindow(() => readUnsent(key))] as const;
};

/**
 * What is typed into a field, until it is sent: another screen, a reload, a full disk and a crash leave it there. Never
 * for secrets. `initial` stands in a field that nobody has typed into; `forgetSent` leaves what was typed since it was sent.
 */
export function useUnsentText(field: string, initial = '') {
  const [key, typed = initial] = useUnsent(field);
  const setText = (next: SetStateAction<string>) => {
    const text = typeof next === 'function' ? next(readUnsent(key) ?? initial) : next;
    keepUnsent(key, text === initial ? undefined : text);
  };
  const forgetSent = (sent: string) => {
    if (readUnsent(key)?.trim() === sent.trim()) keepUnsent(key, undefined);
  };
  return [typed, setText, forgetSent] as const;
}

/**
 * The same for a form: what the owner has changed in it. Without changes nothing is kept. One that takes secrets must not
 * be stored: it lasts as long as the window.
 */
export function useUnsentEdits<Form extends object>(form: string, mayStore = true) {
  const [key, stored] = useUnsent(form);
  const edits = useMemo(() => parseEdits<Form>(stored), [stored]);
  const setEdits = (next: SetStateAction<Partial<Form>>) => {
    const changed = typeof next === 'function' ? next(parseEdits(readUnsent(key))) : next;
    keepUnsent(key, Object.keys(changed).length > 0 ? JSON.stringify(changed) : undefined, mayStore);
  };
  return [edits, setEdits] as const;
}

const parseEdits = <Form extends object>(stored: string | undefined): Partial<Form> =>
  stored === undefined ? {} : (JSON.parse(stored) as Partial<Form>);

/** Of all fields whose names begin so. */
export const forgetUnsentFields = (workspaceId: string, start: string): void =>
  forgetUnsent(draftKey(workspaceId, start));

const DRAFTS = 'tavrin-draft:';

export const draftKey = (workspaceId: string, sessionId: string | null) =>
  `${DRAFTS}${workspaceId}:${sessionId ?? 'new'}`;

/** All that is stored of what was written and not sent. Forms and messages are JSON, where a line break is a letter. */
export const unsentTexts = (): string[] =>
  Object.entries(localStorage).flatMap(([key, text]: [string, string]) =>
    key.startsWith(DRAFTS) ? text.replaceAll(/\\[nrt]/g, ' ') : [],
  );

const thisWindow = crypto.randomUUID();

/** Of a message on its way to a chat. What still stands there when the window has ended is offered in that chat again. */
export const sendingKey = (workspaceId: string, sessionId: string | null) =>
  `${draftKey(workspaceId, sessionId)}:sending:${thisWindow}:${crypto.randomUUID()}`;

const SENDING = /^(.+):sending:([^:]+):/;

/** The keys of what another window had sent when it ended, each with that of its chat's draft. */
export const sendingLeft = (): { key: string; draft: string }[] =>
  Object.keys(localStorage).flatMap((key) => {
    const [, draft, window] = SENDING.exec(key) ?? [];
    return draft && window !== thisWindow ? { key, draft } : [];
  });

/** The name of a field of a room's, which is forgotten with the room. Without one, that of its composer. */
export const roomField = ({ programId }: Pick<RoomKey, 'programId'>, field?: string): string =>
  ['room', programId, ...(field ? [field] : [])].join(':');

export const roomDraftKey = (room: RoomKey) => draftKey(room.workspaceId, roomField(room));

/** What waits to be sent about one of a room's cards. */
export const aboutCardKey = (room: RoomKey, cardId: string) => `${roomDraftKey(room)}:about:${cardId}`;

/** The text that has no document yet. It is no draft of the account's, so it outlasts signing out. */
export const newDocumentKey = (workspaceId: string) => `tavrin-new-document:${workspaceId}`;

/** Forgets those of one room's cards, or of all in a workspace. */
export function forgetCardEdits({
  workspaceId,
  programId,
}: {
  workspaceId: string;
  programId?: string;
}): void {
  const kept = Object.entries(useDraftCache.getState()).filter(
    ([, edits]) => edits?.workspaceId !== workspaceId || (programId && edits.programId !== programId),
  );
  useDraftCache.setState(Object.fromEntries(kept), true);
}

export function forgetUnsentOfRoom(room: RoomKey): void {
  forgetCardEdits(room);
  keepUnsent(roomDraftKey(room), undefined);
  forgetUnsent(`${roomDraftKey(room)}:`);
}

export function forgetUnsentOfWorkspace(workspaceId: string): void {
  forgetCardEdits({ workspaceId });
  localStorage.removeItem(newDocumentKey(workspaceId));
  forgetUnsent(draftKey(workspaceId, ''));
}
