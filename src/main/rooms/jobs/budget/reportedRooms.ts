/*
 * Lists a workspace's rooms with their name, limit and outcome sources for usage reports, joining
 * stored rows with the local program definitions.
 */
import { eq } from 'drizzle-orm';
import type { ReportedRoom } from '#main/contracts/usageSources.ts';
import { getDb, programRoomBudgets as budgets, programRoomInstances as rooms } from '#main/db/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';

/** The workspace's rooms as the usage reports name them. */
export const listReportedRooms = (workspaceId: string): ReportedRoom[] =>
  getDb()
    .select({
      id: rooms.id,
      programId: rooms.programId,
      executorAgentId: rooms.executorAgentId,
      limit: budgets.monthlyLimitCredits,
    })
    .from(rooms)
    .leftJoin(budgets, eq(budgets.roomId, rooms.id))
    .where(eq(rooms.workspaceId, workspaceId))
    .all()
    .map(({ limit, ...room }) => {
      // A room whose program has no local definition is still listed, under its program id. The
      // left join likewise keeps rooms without a budget row; their limit becomes 0.
      const { name = room.programId, outcomeSources = [] } =
        localProgramDefinition(workspaceId, room.programId) ?? {};
      return { ...room, name, limitCredits: limit ?? 0, outcomeSources };
    });
