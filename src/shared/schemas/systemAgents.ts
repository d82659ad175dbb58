/** Agents that belong to Tavrin and not to the owner; what follows the prefix names their workspace or room. */
export const PLANNER_ID_PREFIX = 'playbook-planner-';
export const AGENT_BUILDER_ID_PREFIX = 'agent-builder-';
export const ROOM_COORDINATOR_ID_PREFIX = 'room-coordinator-';

const prefixes = [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX, ROOM_COORDINATOR_ID_PREFIX];

export const isSystemAgentId = (agentId: string): boolean =>
  prefixes.some((prefix) => agentId.startsWith(prefix));
