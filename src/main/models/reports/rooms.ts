import { and, eq, inArray } from 'drizzle-orm';
import { roomUsageSource, type ReportedRoom } from '#main/contracts/usageSources.ts';
import { getDb, programRoomRequests, programRoomResponsibilities } from '#main/db/index.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';

export interface RoomEntry extends Omit<ReportedRoom, 'limitCredits'> {
  /** For a month; null without a limit. */
  budgetUsd: number | null;
}

/** The workspace's current rooms by their ids. */
export function loadRooms(workspaceId: string): ReadonlyMap<string, RoomEntry> {
  const rooms = roomUsageSource.listRooms(workspaceId);
  return new Map(
    rooms.map(({ limitCredits, ...room }) => [
      room.id,
      { ...room, budgetUsd: limitCredits > 0 ? limitCredits / CREDITS_PER_DOLLAR : null },
    ]),
  );
}

/** The rooms whose requests started these runs, by run id. Runs that no request started are left out. */
export function roomsOfRequestedRuns(workspaceId: string, runIds: string[]): ReadonlyMap<string, string> {
  const { runId, roomId } = programRoomRequests;
  const rows = getDb()
    .select({ runId, roomId, workspaceId: programRoomRequests.workspaceId })
    .from(programRoomRequests)
    .where(inArray(runId, runIds))
    .all();
  return new Map(rows.filter((row) => row.workspaceId === workspaceId).map((row) => [row.runId, row.roomId]));
}

/** The keys are the ids of the responsibilities. */
export function roomsOfResponsibilities(workspaceId: string, ids: string[]): ReadonlyMap<string, string> {
  const jobs = programRoomResponsibilities;
  const rows = getDb()
    .select({ id: jobs.id, roomId: jobs.roomId })
    .from(jobs)
    .where(and(eq(jobs.workspaceId, workspaceId), inArray(jobs.id, ids)))
    .all();
  return new Map(rows.map(({ id, roomId }) => [id, roomId]));
}
