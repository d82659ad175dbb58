/*
 * Counts what hangs on a program's room and changes nothing. The room's row is looked up first,
 * since chat messages and some runs can be found just through its ids; the other counts go by the
 * program's id and hold even without a room. Numbers come from the room records contract, from SQL
 * counts and from the stored extras.
 */
import { and, eq, inArray, or, sql } from 'drizzle-orm';
import { roomKnowledge, roomRecords } from '#main/contracts/roomRemoval.ts';
import { isProvided } from '#main/contracts/service.ts';
import { chatMessages, feedItems, rowCount, workflowRuns } from '#main/db/index.ts';
import { RUN_STATUSES, VALID_TRANSITIONS } from '#shared/schemas/runStatus.ts';
import { extrasCounts } from './roomExtras.ts';

/** What belongs to the room of a program. */
export interface RoomInventory {
  messages: number;
  results: number;
  workSessions: number;
  requests: number;
  responsibilities: number;
  runs: number;
  activeRuns: number;
  knowledgeItems: number;
  wallTabs: number;
}

/**
 * Taken from the transition table, so a status counts as active exactly when a run can still go
 * from it to cancelled.
 */
const CANCELLABLE_RUN_STATUSES = RUN_STATUSES.filter((status) =>
  VALID_TRANSITIONS[status].includes('cancelled'),
);

export function inventoryProgramRoom(workspaceId: string, programId: string): RoomInventory {
  const room = roomRecords.roomInstanceRow(workspaceId, programId);
  const { requests, responsibilities } = roomRecords.countRecords(workspaceId, programId);
  // A card names its program inside its JSON payload, hence json_extract. The card's state is not
  // looked at, so dismissed ones count too.
  const cards = (recordType: string) =>
    rowCount(
      feedItems,
      and(
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, recordType),
        sql`json_extract(${feedItems.payload}, '$.programId') = ${programId}`,
      ),
    );
  // Without a room the first branch is undefined, which `or` leaves out, so the runs that name the
  // program in their inputs remain. A run that matches both ways counts once.
  const isBound = and(
    eq(workflowRuns.workspaceId, workspaceId),
    or(
      room ? eq(workflowRuns.roomId, room.id) : undefined,
      sql`json_extract(${workflowRuns.inputs}, '$.roomProgramId') = ${programId}`,
    ),
  );
  return {
    messages: room ? rowCount(chatMessages, eq(chatMessages.sessionId, room.sessionId)) : 0,
    results: cards('room_result'),
    workSessions: cards('program_work_session'),
    requests,
    responsibilities,
    runs: rowCount(workflowRuns, isBound),
    activeRuns: rowCount(workflowRuns, and(isBound, inArray(workflowRuns.status, CANCELLABLE_RUN_STATUSES))),
    knowledgeItems: knowledgeCount(workspaceId, programId),
    ...extrasCounts(workspaceId, programId),
  };
}

/** In all places where a program's knowledge stands. */
export function knowledgeCount(workspaceId: string, programId: string): number {
  // Knowledge may have no provider and then adds 0.
  const fromProgram = isProvided(roomKnowledge) ? roomKnowledge.countFromProgram(workspaceId, programId) : 0;
  return fromProgram + roomRecords.countRecords(workspaceId, programId).savedKnowledge;
}
