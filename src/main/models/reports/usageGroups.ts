import { and, eq, gte, inArray, lt } from 'drizzle-orm';
import { getDb, knowledgeGapSignals } from '#main/db/index.ts';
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

/** A question that an agent asked the owner. */
export type RecordedQuestion = Pick<
  typeof knowledgeGapSignals.$inferSelect,
  'agentId' | 'runId' | 'kind' | 'createdAt'
>;

function loadArmQuestions(workspaceId: string, { start, end }: TimeSpan): RecordedQuestion[] {
  const { agentId, runId, kind, createdAt } = knowledgeGapSignals;
  return getDb()
    .select({ agentId, runId, kind, createdAt })
    .from(knowledgeGapSignals)
    .where(
      and(
        eq(knowledgeGapSignals.workspaceId, workspaceId),
        inArray(kind, ['ask_unattended', 'ask_unanswered', 'ask_answered']),
        gte(createdAt, start),
        lt(createdAt, end),
      ),
    )
    .all();
}

/** The questions asked in a span of time. Their runs may have started before it. */
export function placeQuestions(
  workspaceId: string,
  rooms: ReadonlyMap<string, RoomEntry>,
  span: TimeSpan,
): Placed<RecordedQuestion>[] {
  const questions = loadArmQuestions(workspaceId, span);
  const runs = loadRunsOf(workspaceId, [...new Set(questions.flatMap(({ runId }) => runId ?? []))]);
  const roomOfRun = resolveRunRooms(workspaceId, runs);
  return questions.map((work) => {
    const roomId = (work.runId && roomOfRun.get(work.runId)) || null;
    return { work, agentId: work.agentId, groupKey: groupOfAgent(rooms, work.agentId, roomId) };
  });
}
