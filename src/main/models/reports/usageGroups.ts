import { questionSource, type RecordedQuestion } from '#main/contracts/usageSources.ts';
import { isProvided } from '#main/contracts/service.ts';
import type { TimeSpan } from './armWindow.ts';
import type { RoomEntry } from './rooms.ts';
import { loadRunsOf, resolveRunRooms, type ReportedRun } from './runs.ts';
import { sharedGroupFor, type SharedGroupKind } from './sharedGroups.ts';

/** A room's id, or the kind of a group outside rooms. */
export type GroupKey = string;

export const WORKFLOWS_GROUP: SharedGroupKind = 'workflows';

/** Work with its agent and the group in which it counts. */
export interface Placed<Work> {
  work: Work;
  agentId: string | null;
  groupKey: GroupKey;
}

/** The group of a cost. What names a room that is gone counts with the agents outside rooms. */
export function groupOfCost(
  rooms: ReadonlyMap<string, RoomEntry>,
  cost: { agentId: string | null; roomId: string | null; usageType: string | null; hasSession: boolean },
): GroupKey {
  return sharedGroupFor(cost.agentId, cost.usageType, cost.hasSession) ?? groupOfRoom(rooms, cost.roomId);
}

/** Jobs and questions always have somebody's name to them: none is upkeep. */
function groupOfAgent(
  rooms: ReadonlyMap<string, RoomEntry>,
  agentId: string | null,
  roomId: string | null,
): GroupKey {
  return (agentId && sharedGroupFor(agentId, null, false)) || groupOfRoom(rooms, roomId);
}

const groupOfRoom = (rooms: ReadonlyMap<string, RoomEntry>, roomId: string | null): GroupKey =>
  roomId !== null && rooms.has(roomId) ? roomId : WORKFLOWS_GROUP;

export function placeRuns(
  workspaceId: string,
  rooms: ReadonlyMap<string, RoomEntry>,
  runs: readonly ReportedRun[],
): Placed<ReportedRun>[] {
  const roomOfRun = resolveRunRooms(workspaceId, runs);
  return runs.map((work) => {
    const agentId = work.agentId || null;
    return { work, agentId, groupKey: groupOfAgent(rooms, agentId, roomOfRun.get(work.id) ?? null) };
  });
}

/** The questions asked in a span of time. Their runs may have started before it. */
export function placeQuestions(
  workspaceId: string,
  rooms: ReadonlyMap<string, RoomEntry>,
  { start, end }: TimeSpan,
): Placed<RecordedQuestion>[] {
  if (!isProvided(questionSource)) return [];
  const questions = questionSource.questionsAsked(workspaceId, start, end);
  const runs = loadRunsOf(workspaceId, [...new Set(questions.flatMap(({ runId }) => runId ?? []))]);
  const roomOfRun = resolveRunRooms(workspaceId, runs);
  return questions.map((work) => {
    const roomId = (work.runId && roomOfRun.get(work.runId)) || null;
    return { work, agentId: work.agentId, groupKey: groupOfAgent(rooms, work.agentId, roomId) };
  });
}
