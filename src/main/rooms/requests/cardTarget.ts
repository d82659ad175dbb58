import { ServiceError } from '#main/lib/index.ts';
import { programCardIsLocked, type RoomRecordTarget, type RoomResult } from '#shared/rooms/index.ts';
import { getRoomRecord } from '../cards/store/records.ts';

const MAX_SNAPSHOT_CHARS = 10_000;

export const takesNoReplies = (card: RoomResult): boolean =>
  programCardIsLocked(card.status) || Boolean(card.expenseCandidate?.action);

/** The card must still be what the owner saw, and open. */
export function validateRoomRecordTarget(
  workspaceId: string,
  programId: string,
  target: { id: string; revision: number },
): RoomRecordTarget {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  if (card.revision !== target.revision) {
    throw new ServiceError('CONFLICT', 'This card changed. Reload it before replying.');
  }
  if (takesNoReplies(card)) {
    throw new ServiceError(
      'CONFLICT',
      'This card is locked for an action. Open its saved result before replying.',
    );
  }
  return { kind: 'record', id: target.id, revision: card.revision, title: card.title };
}

const json = (value: unknown): string => JSON.stringify(value ?? null);

/** The card as it now stands, for the agent that works on it. */
export function roomTargetSnapshot(workspaceId: string, programId: string, target: { id: string }): string {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  return [
    `Current room card ${target.id} (revision ${card.revision}): ${card.title}`,
    `Source: ${json(card.source)}`,
    `Saved owner answers: ${json(card.values)}`,
    `Questions still open: ${json(card.missing)}`,
    `Current typed proposal: ${json(card.expenseCandidate)}`,
    `Current work draft: ${json(card.draft)}`,
    `Verified last publication: ${json(card.lastResolution)}`,
    `Blocker: ${json(card.resolutionBlocker)}`,
    'Current card state overrides any older conversation claim. Recheck mutable external references with tools.',
  ]
    .join('\n')
    .slice(0, MAX_SNAPSHOT_CHARS);
}
