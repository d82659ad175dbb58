import { roomUsageSource, type ReportedRoom } from '#main/contracts/usageSources.ts';
import { isProvided } from '#main/contracts/service.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';

export interface RoomEntry extends Omit<ReportedRoom, 'limitCredits'> {
  /** For a month; null without a limit. */
  budgetUsd: number | null;
}

/** The workspace's current rooms by their ids. */
export function loadRooms(workspaceId: string): ReadonlyMap<string, RoomEntry> {
  const rooms = isProvided(roomUsageSource) ? roomUsageSource.listRooms(workspaceId) : [];
  return new Map(
    rooms.map(({ limitCredits, ...room }) => [
      room.id,
      { ...room, budgetUsd: limitCredits > 0 ? limitCredits / CREDITS_PER_DOLLAR : null },
    ]),
  );
}
