/** What the owner has typed and not sent. It is kept in the window's storage, so the window must forget it too. */
import type { SetStateAction } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';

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

/** What must not be stored, or need not be. It lasts as long as the window. */
export const useFieldTexts = create<Partial<Record<string, string>>>(() => ({}));

export const forgetFieldTexts = (): void => useFieldTexts.setState({}, true);

/** What is typed into a field that is easily left by accident. `forgetSent` leaves what was typed since it was sent. */
export function useUnsentText(field: string) {
  const text = useFieldTexts((texts) => texts[field]) ?? '';
  const setText = (next: SetStateAction<string>) =>
    useFieldTexts.setState(({ [field]: now = '' }) => ({
      [field]: (typeof next === 'function' ? next(now) : next) || undefined,
    }));
  const forgetSent = (sent: string) => setText((now) => (now.trim() === sent.trim() ? '' : now));
  return [text, setText, forgetSent] as const;
}

export const draftKey = (workspaceId: string, sessionId: string | null) =>
  `tavrin-draft:${workspaceId}:${sessionId ?? 'new'}`;

export const roomDraftKey = ({ workspaceId, programId }: RoomKey) =>
  draftKey(workspaceId, `room:${programId}`);

/** What waits to be sent about one of a room's cards. */
export const aboutCardKey = (room: RoomKey, cardId: string) => `${roomDraftKey(room)}:about:${cardId}`;

/** The text that has no document yet. It is no draft of the account's, so it outlasts signing out. */
export const newDocumentKey = (workspaceId: string) => `tavrin-new-document:${workspaceId}`;

/** Of one room's cards, or of all in a workspace. */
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
  localStorage.removeItem(roomDraftKey(room));
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(aboutCardKey(room, ''))) localStorage.removeItem(key);
  }
}

export function forgetUnsentOfWorkspace(workspaceId: string): void {
  forgetCardEdits({ workspaceId });
  localStorage.removeItem(newDocumentKey(workspaceId));
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(draftKey(workspaceId, ''))) localStorage.removeItem(key);
  }
}
