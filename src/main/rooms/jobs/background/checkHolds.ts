/** What the checks of a room wait for. They stay switched on, and each goes as far as it can. */
import { hasCauseEnded, holdOf, holdWork, releaseWork, type NewHold, type Work } from '#main/lib/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import type { RoomRow } from '../../definitions/roomBinding.ts';
import { accountCause } from '../../setup/accounts.ts';
import { getProgramSourceBinding } from '../../setup/sources.ts';
import { causeOfFailedRun } from '../budget/budgetHolds.ts';

type Room = Pick<RoomRow, 'id' | 'workspaceId' | 'programId'>;

const checksOf = (roomId: string): Work => ({ kind: 'room_checks', workId: roomId });

export const checksHold = (roomId: string) => holdOf(checksOf(roomId));

export const freeChecks = (roomId: string): void => releaseWork(checksOf(roomId));

/** `after` is the check that was in vain. */
export function holdChecks(
  { id, workspaceId }: Room,
  cause: NewHold,
  after: { isMadeUp?: boolean | undefined } = {},
): void {
  // A service may answer others and never this check, which would be made up for again and again.
  if (cause.cause === 'service' && after.isMadeUp) return;
  const hold = { ...cause, causeId: cause.causeId ?? id, since: new Date().toISOString() };
  if (!hasCauseEnded({ ...checksOf(id), ...hold, workspaceId })) holdWork(workspaceId, checksOf(id), hold);
}

/** Undefined for an account that is only starting up. */
export function sourceCause({ workspaceId, programId }: Omit<Room, 'id'>): NewHold | undefined {
  const sourceKey = localProgramDefinition(workspaceId, programId)?.workContract?.sourceKey;
  const binding = sourceKey && getProgramSourceBinding(workspaceId, programId, sourceKey);
  return binding ? accountCause(binding.connectionId) : undefined;
}

export const causeOfFailedCheck = (room: Room, runId: string): NewHold | undefined =>
  sourceCause(room) ?? causeOfFailedRun(room, runId);
