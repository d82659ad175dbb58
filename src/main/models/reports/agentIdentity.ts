/*
 * Builds a lookup from an agent's id to the name and role that a report shows. The workspace's
 * agents are read once, up front, and put into maps with the room leads and the names kept by
 * runs, so the returned function does no queries and does not see later changes.
 */
import { eq } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { ROOM_COORDINATOR_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { RoomEntry } from './rooms.ts';
import type { ReportedRun } from './runs.ts';
import { SHARED_GROUP_NAMES } from './sharedGroups.ts';

export interface AgentIdentity {
  name: string;
  role: string;
}

/** Says what an agent is called, also after it is gone: then by its room or by the name that its runs kept. */
export function agentIdentityResolver(
  workspaceId: string,
  rooms: ReadonlyMap<string, RoomEntry>,
  runs: readonly Pick<ReportedRun, 'agentId' | 'agentName'>[],
): (agentId: string) => AgentIdentity {
  const rows = getDb()
    .select({ id: agents.id, name: agents.name, role: agents.role, description: agents.description })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all();
  const present = new Map(rows.map((agent) => [agent.id, agent]));
  // With several runs of one agent, the name in the last run of the list wins.
  const recorded = new Map(runs.map(({ agentId, agentName }) => [agentId, agentName]));
  const led = new Map([...rooms.values()].map((room) => [room.executorAgentId, room.name]));

  return (agentId) => {
    if (agentId === DEFAULT_ASSISTANT_AGENT_ID) {
      return { name: 'Assistant', role: SHARED_GROUP_NAMES.documents_chat };
    }
    const agent = present.get(agentId);
    const roomName = led.get(agentId);
    // An ordinary agent that leads a room keeps its own name while it exists. Only coordinators,
    // known by their id prefix, and leads that are gone are named after the room.
    if (roomName !== undefined && (!agent || agentId.startsWith(ROOM_COORDINATOR_ID_PREFIX))) {
      return { name: `${roomName} lead`, role: 'Runs the room' };
    }
    if (agent) return { name: agent.name, role: agent.role || agent.description };
    // `||` also replaces an empty recorded name.
    return { name: recorded.get(agentId) || 'Deleted agent', role: '' };
  };
}
