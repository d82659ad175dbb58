/*
 * Finds a run's room by trying the row or the inputs, then the request, then the responsibility;
 * the first hit wins, and null means none.
 */
import { roomsOfRequestedRuns, roomsOfResponsibilities } from '#main/models/index.ts';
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
  // Both lookups take a list and answer by id.
  const requested = roomsOfRequestedRuns(workspaceId, [id]).get(id);
  if (requested) return requested;
  const responsibilityId = textOf(inputs.roomResponsibilityId);
  if (!responsibilityId) return null;
  return roomsOfResponsibilities(workspaceId, [responsibilityId]).get(responsibilityId) ?? null;
}
