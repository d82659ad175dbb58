/*
 * Builds the monthly payload that a workspace sends to its organization, with costs in
 * micro-dollars and counts of jobs and questions. Cost cells, runs and questions are sorted into
 * groups, one for a room or for a kind of shared work, and added up in metrics for the group and,
 * where the group lists them, its agents. The groups then get an identity and a room's outcome,
 * and are joined by the agent inventory and the totals. A digest is taken over that content before
 * the schema checks the result. An error on the way, such as a missing workspace or too many
 * agents, means no payload at all.
 */
import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { agents, getDb, projects } from '#main/db/index.ts';
import type { CodingAgentsSection } from '#shared/schemas/codingAgentsSection.ts';
import {
  canonicalOrgArmPayload,
  ORG_ARM_LIMITS,
  OrgArmPayloadSchema,
  orgArmUtcMonth,
  type OrgArmOrigin,
  type OrgArmOutcomeKind,
  type OrgArmPayload,
} from '#shared/schemas/orgArmPayload.ts';
import {
  AGENT_BUILDER_ID_PREFIX,
  PLANNER_ID_PREFIX,
  ROOM_COORDINATOR_ID_PREFIX,
} from '#shared/schemas/systemAgents.ts';
import type { TimeSpan } from './armWindow.ts';
import { loadUtcCostCells } from './costRows.ts';
import { armJobStats } from './figures.ts';
import { type RoomOutcome, roomOutcomes } from './roomOutcomes.ts';
import { loadRooms, type RoomEntry } from './rooms.ts';
import { loadRuns } from './runs.ts';
import { SHARED_GROUP_NAMES, type SharedGroupKind } from './sharedGroups.ts';
import { SnapshotMetric, sumCounts, toMicros, usageClassOf } from './snapshotMetrics.ts';
import { groupOfCost, placeQuestions, placeRuns, type GroupKey } from './usageGroups.ts';

/** What a report says beside the records of the workspace. */
export interface ArmSnapshotContext {
  /** Where shared agents came from, by their local ids. */
  origins: Readonly<Record<string, OrgArmOrigin>>;
  /** What the member's own coding agents used, when they chose to include it. */
  codingAgents?: CodingAgentsSection;
}

/** How the payload calls the lines of an outcome. */
const OUTCOME_KIND: Readonly<Record<string, OrgArmOutcomeKind>> = {
  Found: 'rfp_found',
  Qualified: 'rfp_qualified',
  'You decided to bid': 'rfp_bid',
  'You passed on': 'rfp_passed',
  Submitted: 'rfp_submitted',
  Won: 'rfp_won',
  'Drafts prepared': 'drafts_prepared',
  'Replies you sent': 'replies_sent',
  'Expenses filed': 'expenses_filed',
  'Waiting on you': 'waiting_on_owner',
};

/**
 * While records are read, a group holds one running metric for itself and one for each agent it
 * lists, keyed by the local agent id. The group's metric also takes costs that name no agent, so
 * it can exceed the sum of its agents.
 */
interface SnapshotGroup {
  metric: SnapshotMetric;
  agents: Map<string, SnapshotMetric>;
}

/**
 * What the workspace reports to its organization for this month in UTC, checked against the payload's
 * rules. Reads everything as of one moment.
 */
export function buildArmCloudSnapshot(
  workspaceId: string,
  context: ArmSnapshotContext,
  now: number,
): OrgArmPayload {
  return getDb().transaction(() => {
    // Only the existence of the workspace matters here, because none of its fields go into the
    // payload.
    const workspace = getDb().select().from(projects).where(eq(projects.id, workspaceId)).get();
    if (!workspace) throw new Error('Reporting workspace no longer exists');

    const month = orgArmUtcMonth(new Date(now));
    // The cost query includes the start and excludes the end, so a call recorded exactly at the
    // moment of the report is left out.
    const span = { start: month.periodStart, end: month.reportAsOf };
    const rooms = loadRooms(workspaceId);
    const outcomeOf = roomOutcomes(workspaceId, span);
    // Only groups that received a cost, run or question exist here. Unlike in the report on
    // screen, a room without activity is absent rather than listed with zeros.
    const groups = [...collectGroups(workspaceId, span, rooms)].map(([key, group]) => {
      const room = rooms.get(key);
      return {
        ...identityOf(key, room),
        ...group.metric.totals(),
        agents: [...group.agents].map(([localAgentId, metric]) => ({
          localAgentId,
          ...metric.totals(),
          paidFor: metric.costByClass(),
        })),
        outcome: room ? toPayload(outcomeOf(room)) : null,
      };
    });
    // Money spent on building counts towards the total cost, but its jobs and questions are kept
    // out of the total counts. The coding agents key is left out entirely when the context has
    // none, so it does not enter the digest either.
    const snapshot = {
      ...month,
      inventory: loadInventory(workspaceId, context),
      groups,
      totals: {
        costUsdMicros: groups.reduce((total, { costUsdMicros }) => total + costUsdMicros, 0),
        counts: sumCounts(groups.flatMap(({ kind, counts }) => (kind === 'building' ? [] : counts))),
      },
      ...(context.codingAgents && { codingAgents: context.codingAgents }),
    };
    // The digest covers the canonical form of the payload without the digest itself. Whoever
    // recomputes it has to remove that field first, and a field added after this step would not be
    // covered.
    const digest = createHash('sha256').update(canonicalOrgArmPayload(snapshot)).digest('hex');
    return OrgArmPayloadSchema.parse({ ...snapshot, digest });
  });
}

/**
 * Costs, runs and questions come in three passes that share one map. Their order does not change
 * the sums, but it does decide the order in which groups and agents first appear.
 */
function collectGroups(
  workspaceId: string,
  span: TimeSpan,
  rooms: ReadonlyMap<string, RoomEntry>,
): ReadonlyMap<GroupKey, SnapshotGroup> {
  const groups = new Map<GroupKey, SnapshotGroup>();
  /** A group and, where the group lists its agents, the agent: whatever is added to one goes to both. */
  const placesOf = (key: GroupKey, agentId: string | null): SnapshotMetric[] => {
    // Group and agent are created on first use and stored at once, so a caller must decide to skip
    // a record before asking for its places, or an empty group would appear.
    const group = groups.get(key) ?? { metric: new SnapshotMetric(), agents: new Map() };
    groups.set(key, group);
    // In a shared group other than workflows, the agent's share is counted in the group alone.
    if (!agentId || !listsAgents(key, rooms)) return [group.metric];
    const agent = group.agents.get(agentId) ?? new SnapshotMetric();
    group.agents.set(agentId, agent);
    return [group.metric, agent];
  };

  for (const cell of loadUtcCostCells(workspaceId, span)) {
    // The amount is converted once for each cell, so the group and the agent receive the same
    // number of micros.
    const micros = toMicros(cell.cost, cell.minimumCost);
    for (const metric of placesOf(groupOfCost(rooms, cell), cell.agentId)) {
      metric.addCost(cell.day, usageClassOf(cell.usageType), micros);
    }
  }
  for (const { work, agentId, groupKey } of placeRuns(workspaceId, rooms, loadRuns(workspaceId, span))) {
    if (!agentId) continue;
    for (const metric of placesOf(groupKey, agentId)) metric.addCounts(armJobStats([work]));
  }
  for (const { work, agentId, groupKey } of placeQuestions(workspaceId, rooms, span)) {
    // Questions count only where agents are listed. One asked in the home chat, for example, adds
    // nothing to the payload, whereas a run there would still count for its group.
    if (!agentId || !listsAgents(groupKey, rooms)) continue;
    const questionsAnswered = work.kind === 'ask_answered' ? 1 : 0;
    for (const metric of placesOf(groupKey, agentId)) {
      metric.addCounts({ questionsRecorded: 1, questionsAnswered });
    }
  }
  return groups;
}

/**
 * Rooms and the workflows group break their figures down by agent, and the other shared groups
 * report one sum.
 */
const listsAgents = (key: GroupKey, rooms: ReadonlyMap<string, RoomEntry>): boolean =>
  rooms.has(key) || key === 'workflows';

const toName = (name: string): string => name.slice(0, ORG_ARM_LIMITS.nameChars);

/**
 * The prefixes keep the two kinds of key apart, so a room whose id happened to be "workflows"
 * would still differ from the group of that name. A key without a room is taken to be a shared
 * group kind.
 */
function identityOf(key: GroupKey, room: RoomEntry | undefined) {
  if (room) return { id: `room:${key}`, kind: 'room' as const, name: toName(room.name) };
  const kind = key as SharedGroupKind;
  return { id: `group:${key}`, kind, name: SHARED_GROUP_NAMES[kind] };
}

function toPayload(outcome: RoomOutcome | null) {
  return (
    outcome && {
      used: outcome.used,
      lines: outcome.lines.flatMap(({ label, count }) => {
        // The labels have to match the table word for word. A line whose label is not in it is
        // dropped from the payload without an error, so renaming a label means changing the table
        // too.
        const kind = OUTCOME_KIND[label];
        return kind ? { kind, count } : [];
      }),
    }
  );
}

/** The agents that a workspace's report lists, at most so many: those that the owner knows by name. */
export function reportedAgents(workspaceId: string, limit: number): { id: string; name: string }[] {
  // System agents are filtered out before the limit applies, so they never take a place from an
  // agent that the owner knows.
  const prefixes = [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX, ROOM_COORDINATOR_ID_PREFIX];
  return getDb()
    .select({ id: agents.id, name: agents.name })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all()
    .filter(({ id }) => !prefixes.some((prefix) => id.startsWith(prefix)))
    .slice(0, limit);
}

function loadInventory(workspaceId: string, { origins }: ArmSnapshotContext) {
  // One agent more than the limit is requested, which tells a list that is exactly full from one
  // that is too long. The latter fails the whole snapshot instead of being cut short.
  const own = reportedAgents(workspaceId, ORG_ARM_LIMITS.inventoryAgents + 1);
  if (own.length > ORG_ARM_LIMITS.inventoryAgents) {
    throw new Error(`Reporting supports at most ${ORG_ARM_LIMITS.inventoryAgents} agents`);
  }
  // An agent without an entry among the origins is reported with null.
  return own.map(({ id, name }) => ({ localAgentId: id, name: toName(name), origin: origins[id] ?? null }));
}
