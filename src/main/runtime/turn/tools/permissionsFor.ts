import type { AgentTask } from '#main/contracts/agents.ts';
import { toolFacts } from '#shared/tools/index.ts';

/** A room answers its owner on cards of its own, which change nothing outside it. */
function isRoomsAnswer(name: string): boolean {
  const facts = toolFacts(name);
  return Boolean(facts?.roomPart) && facts?.roomPart !== 'bids' && facts?.class === 'write';
}

/** The permissions that a call is held to; none means no limit. A room's executor needs none for its cards. */
export const permissionsFor = (task: AgentTask, name: string): readonly string[] | undefined =>
  task.roomScope && !task.isSubAgent && isRoomsAnswer(name) ? undefined : task.agentPermissions;
