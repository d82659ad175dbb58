import { createLogger } from '#main/log/index.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { refreshProgramWorkSession } from '../../reviews/refresh.ts';
import { changeRoomRecord, getRoomRecord, type CardEventSource } from './records.ts';

const log = createLogger('room-cards');

export interface CardAddress {
  workspaceId: string;
  programId: string;
  id: string;
}

type Change = (current: RoomResult) => RoomResult;

/** Recounts the review that shows the card. The card is written by now, so a failure here is not its failure. */
export function refreshReviewOf(workspaceId: string, { lastSeenWorkSessionId }: RoomResult): void {
  if (!lastSeenWorkSessionId) return;
  try {
    refreshProgramWorkSession(workspaceId, lastSeenWorkSessionId);
  } catch (err) {
    log.warn({ err, workSessionId: lastSeenWorkSessionId }, 'Could not refresh the review of a card');
  }
}

/** `changeRoomRecord`, followed by the review that shows the card. */
export function changeCard(
  { workspaceId, programId, id }: CardAddress,
  revision: number,
  change: Change,
  eventSource?: CardEventSource,
): RoomResult {
  const next = changeRoomRecord(workspaceId, programId, id, revision, change, eventSource);
  refreshReviewOf(workspaceId, next);
  return next;
}

/** For what has happened outside and must be written down, whatever became of the card during the wait. */
export function changeCardAsItIsNow(card: CardAddress, change: Change): RoomResult {
  const { revision } = getRoomRecord(card.workspaceId, card.programId, card.id).result;
  return changeCard(card, revision, change);
}
