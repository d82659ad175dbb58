import { isProvided } from '#main/contracts/service.ts';
import { roomUsageSource } from '#main/contracts/usageSources.ts';
import { textOf } from '#shared/isRecord.ts';
import type { RunRow } from '../runs.ts';

export function resolveRunRoomId({
  id,
  workspaceId,
  roomId,
  inputs,
}: Pick<RunRow, 'id' | 'workspaceId' | 'roomId' | 'inputs'>): string | null {
  const named = roomId ?? textOf(inputs.roomId);
  if (named) return named;
  if (!isProvided(roomUsageSource)) return null;
  const requested = roomUsageSource.roomsOfRequestedRuns(workspaceId, [id]).get(id);
  if (requested) return requested;
  const responsibilityId = textOf(inputs.roomResponsibilityId);
  if (!responsibilityId) return null;
  return (
    roomUsageSource.roomsOfResponsibilities(workspaceId, [responsibilityId]).get(responsibilityId) ?? null
  );
}
