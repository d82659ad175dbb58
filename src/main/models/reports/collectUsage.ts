/*
 * Gathers costs, runs and questions of a window and the one before it into a map of groups, each
 * with its agents. The passes share that map, and whichever first meets a group or agent creates
 * it. Between passes, and every few days within the daily one, the function gives up its turn so
 * that long periods do not block the event loop.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { timestamp } from '#main/db/index.ts';
import type { AgentUsage } from './armAgentRow.ts';
import { dayBuckets, type ArmWindow } from './armWindow.ts';
import { loadCostRows } from './costRows.ts';
import type { RoomEntry } from './rooms.ts';
import { loadRuns, type ReportedRun } from './runs.ts';
import { groupOfCost, placeQuestions, placeRuns, type GroupKey } from './usageGroups.ts';

/** What one group of the report cost and did. */
export interface GroupUsage {
  cost: number;
  prevCost: number;
  runs: ReportedRun[];
  asked: number;
  agents: ReadonlyMap<string, AgentUsage>;
}

/** A period holds thousands of calls and runs. Every few days of them, everything else has its turn. */
const DAYS_AT_ONCE = 7;

/**
 * The same object as the result, but with a map of agents that can still be written to; callers
 * get the read-only view.
 */
interface OpenGroup extends GroupUsage {
  agents: Map<string, AgentUsage>;
}

/** Everything that a window and the one before it brought, by group. Each room has one. */
export async function collectUsage(
  workspaceId: string,
  window: ArmWindow,
  rooms: ReadonlyMap<string, RoomEntry>,
): Promise<ReadonlyMap<GroupKey, GroupUsage>> {
  const days = dayBuckets(window);
  const groups = new Map<GroupKey, OpenGroup>();

  const groupOf = (key: GroupKey) => {
    const group: OpenGroup = groups.get(key) ?? {
      cost: 0,
      prevCost: 0,
      runs: [],
      asked: 0,
      agents: new Map(),
    };
    groups.set(key, group);
    return group;
  };
  /** The group, and the agent within it when there is one. */
  const placesOf = (key: GroupKey, agentId: string | null) => {
    const group = groupOf(key);
    // A null or empty agent id means that only the group is charged.
    if (!agentId) return { group };
    const agent = group.agents.get(agentId) ?? emptyUsage(agentId, days.length);
    group.agents.set(agentId, agent);
    return { group, agent };
  };

  // Rooms are opened before anything is read, so an idle room still appears with zeros.
  for (const roomId of rooms.keys()) groupOf(roomId);
  for (const [day, { start, end }] of days.entries()) {
    // With 20 days this waits before the days at index 0, 7 and 14.
    if (day % DAYS_AT_ONCE === 0) await nextTurn();
    // Costs are queried day by day because the rows carry no date, and the position of the day is
    // what fills the agent's daily series.
    for (const row of loadCostRows(workspaceId, { start: timestamp(start), end: timestamp(end) })) {
      const { group, agent } = placesOf(groupOfCost(rooms, row), row.agentId);
      group.cost += row.cost;
      if (!agent) continue;
      agent.cost += row.cost;
      agent.daily[day] = (agent.daily[day] ?? 0) + row.cost;
    }
  }
  await nextTurn();
  // No daily series is kept for the previous window, so one query covers it. An agent or shared
  // group that spent only then still gets an entry.
  for (const row of loadCostRows(workspaceId, window.previous)) {
    const { group, agent } = placesOf(groupOfCost(rooms, row), row.agentId);
    group.prevCost += row.cost;
    if (agent) agent.prevCost += row.cost;
  }
  await nextTurn();
  for (const { work, agentId, groupKey } of placeRuns(workspaceId, rooms, loadRuns(workspaceId, window))) {
    const { group, agent } = placesOf(groupKey, agentId);
    group.runs.push(work);
    agent?.runs.push(work);
  }
  await nextTurn();
  // Earlier runs are kept for agents alone, since they serve the comparison and must not count
  // among the group's jobs.
  const before = loadRuns(workspaceId, window.previous);
  for (const { work, agentId, groupKey } of placeRuns(workspaceId, rooms, before)) {
    placesOf(groupKey, agentId).agent?.previousRuns.push(work);
  }
  await nextTurn();
  for (const { agentId, groupKey } of placeQuestions(workspaceId, rooms, window)) {
    const { group, agent } = placesOf(groupKey, agentId);
    group.asked++;
    if (agent) agent.asked++;
  }
  return groups;
}

/**
 * The series starts with a zero for each day of the window, so days without costs keep their place
 * in the trend.
 */
const emptyUsage = (agentId: string, days: number): AgentUsage => ({
  agentId,
  cost: 0,
  prevCost: 0,
  daily: Array.from({ length: days }, () => 0),
  runs: [],
  previousRuns: [],
  asked: 0,
});
