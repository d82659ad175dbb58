/*
 * Builds the report on what rooms, shared groups and their agents cost and got done in a period.
 * The usage is collected first, because the agents and runs found in it are what the identity
 * resolver needs. Room outcomes and document counts come from the same window, and groups and
 * agents are then shaped into rows and sorted. Amounts stay exact until the row or total is made,
 * so sums are rounded once, at the end.
 */
import { agentIdentityResolver } from './agentIdentity.ts';
import { armAgentRow, type AgentUsage, type ArmAgentRow } from './armAgentRow.ts';
import { armWindow, type ArmPeriod } from './armWindow.ts';
import { collectUsage, type GroupUsage } from './collectUsage.ts';
import { armJobStats, changePct, round2, type JobStats } from './figures.ts';
import { type RoomOutcome, roomOutcomes } from './roomOutcomes.ts';
import { loadRooms } from './rooms.ts';
import { countDocuments } from './runs.ts';
import { SHARED_GROUP_NAMES, type SharedGroupKind } from './sharedGroups.ts';
import { WORKFLOWS_GROUP } from './usageGroups.ts';

export interface ArmGroup extends JobStats {
  /** The room's, or the kind of a group outside rooms. */
  id: string;
  kind: 'room' | SharedGroupKind;
  name: string;
  /** Of a room. */
  programId: string | null;
  /**
   * Null for a group outside rooms.
   */
  budgetUsd: number | null;
  costUsd: number;
  asked: number;
  outcome: RoomOutcome | null;
  /**
   * Null without an outcome or when nothing was used, which also avoids a division by zero.
   */
  costPerOutcomeUsd: number | null;
  agents: ArmAgentRow[];
}

/** What each room and each agent of a workspace cost and got done, in US dollars. */
export async function buildArmReport(workspaceId: string, period: ArmPeriod, now = new Date()) {
  const window = armWindow(period, now);
  const rooms = loadRooms(workspaceId);
  const usage = await collectUsage(workspaceId, window, rooms);
  const agents = [...usage.values()].flatMap((group) => [...group.agents.values()]);
  // Earlier runs go in before current ones because a later run's agent name replaces an earlier
  // one. Swapping them would give a deleted agent its older name.
  const identityOf = agentIdentityResolver(workspaceId, rooms, [
    ...agents.flatMap(({ previousRuns }) => previousRuns),
    ...agents.flatMap(({ runs }) => runs),
  ]);
  const outcomeOf = roomOutcomes(workspaceId, window);
  const documents = countDocuments(workspaceId, window);
  // Adds up the documents that an agent's runs created; a run missing from the map made none. Only
  // the workflows group uses it, and agents elsewhere are given 0.
  const madeBy = ({ runs }: AgentUsage) =>
    runs.reduce((total, { id }) => total + (documents.get(id) ?? 0), 0);

  const groups = [...usage].map(([key, group]): ArmGroup => {
    const room = rooms.get(key);
    // This is only meaningful when no room has the key, so the room is checked first wherever it
    // is used.
    const kind = key as SharedGroupKind;
    const outcome = room ? outcomeOf(room) : null;
    return {
      id: key,
      kind: room ? 'room' : kind,
      name: room?.name ?? SHARED_GROUP_NAMES[kind],
      programId: room?.programId ?? null,
      budgetUsd: room?.budgetUsd ?? null,
      costUsd: round2(group.cost),
      ...armJobStats(group.runs),
      asked: group.asked,
      outcome,
      costPerOutcomeUsd: outcome && outcome.used > 0 ? round2(group.cost / outcome.used) : null,
      agents: [...group.agents.values()]
        .map((agent) =>
          armAgentRow(agent, identityOf(agent.agentId), key === WORKFLOWS_GROUP ? madeBy(agent) : 0),
        )
        .toSorted((one, other) => other.costUsd - one.costUsd),
    };
  });
  // Groups are ordered by kind, and the cost decides only between groups of the same kind, which
  // puts the most expensive room first.
  return {
    range: { label: window.label, start: window.start, end: window.end },
    totals: totalsOf(usage),
    groups: groups.toSorted((one, other) => orderOf(one) - orderOf(other) || other.costUsd - one.costUsd),
  };
}

/** Tests in Studio cost money, and are no work that got done. */
function totalsOf(usage: ReadonlyMap<string, GroupUsage>) {
  const all = [...usage.values()];
  // Building keeps its cost in the total but contributes no runs and no questions.
  const working = [...usage].flatMap(([key, group]) => (key === 'building' ? [] : group));
  const cost = all.reduce((total, group) => total + group.cost, 0);
  // The change compares unrounded sums. With 25.006 now and 2 before, the cost shows as 25.01 and
  // the change as 1150 percent.
  return {
    costUsd: round2(cost),
    changePct: changePct(
      cost,
      all.reduce((total, group) => total + group.prevCost, 0),
    ),
    ...armJobStats(working.flatMap(({ runs }) => runs)),
    asked: working.reduce((total, { asked }) => total + asked, 0),
  };
}

/** Rooms first, upkeep last. */
const orderOf = ({ kind }: ArmGroup): number => ['room', ...Object.keys(SHARED_GROUP_NAMES)].indexOf(kind);
