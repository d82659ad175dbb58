/** How the ledger reads the room's cards, and changes them without hearing its own echo. */
import { findRoomRecord, idUnderKey, openCardIds } from '#main/rooms/cards/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { INBOX_PROGRAM_ID, type RoomResult } from '#shared/rooms/index.ts';

let isPaused = false;

export const isListenerPaused = (): boolean => isPaused;

/** `change` must not wait: events are delivered inside it, and only those are to be ignored. */
export function withListenerPaused<Result>(change: () => Result): Result {
  const wasPaused = isPaused;
  isPaused = true;
  try {
    return change();
  } finally {
    isPaused = wasPaused;
  }
}

export const cardAddress = (workspaceId: string, id: string) => ({
  workspaceId,
  programId: INBOX_PROGRAM_ID,
  id,
});

/** Undefined for what is no valid card of the room's present session. */
export const inboxCard = (workspaceId: string, cardId: string): RoomResult | undefined =>
  findRoomRecord(workspaceId, INBOX_PROGRAM_ID, cardId)?.result;

export function existingCard(workspaceId: string, dedupKey: string, sessionId: string) {
  const id = idUnderKey(workspaceId, dedupKey);
  const card = id ? inboxCard(workspaceId, id) : undefined;
  return id && card?.sessionId === sessionId ? { id, card } : null;
}

export function openInboxCardIds(workspaceId: string): string[] {
  const room = roomRow(workspaceId, INBOX_PROGRAM_ID);
  return room ? openCardIds(workspaceId, room.sessionId) : [];
}
