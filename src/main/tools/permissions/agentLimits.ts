import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb } from '#main/db/index.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { PERMISSION_CATEGORIES } from './permissionCategories.ts';

/**
 * Everything by which the owner holds an agent back. An empty list limits nothing. An agent gives nothing that it
 * lacks: whoever it creates, changes or sets to work stays within its own limits.
 */
export type AgentLimits = Pick<
  typeof agents.$inferSelect,
  'permissions' | 'tools' | 'enabledSkills' | 'restrictions' | 'planApproval' | 'maxCostPerRun'
>;

const NO_LIMITS: AgentLimits = {
  permissions: [],
  tools: [],
  enabledSkills: null,
  restrictions: [],
  planApproval: 'auto',
  maxCostPerRun: null,
};

const UNREADABLE = `permissions must be a list of any of: ${PERMISSION_CATEGORIES.join(', ')}`;

/** An empty list lifts every restriction, so one that can't be read is refused. */
export const PermissionsSchema = z.array(z.enum(PERMISSION_CATEGORIES, UNREADABLE), UNREADABLE);

/** The assistant has no row, and no limits. */
function storedLimits(workspaceId: string, agentId: string): AgentLimits {
  const { permissions, tools, enabledSkills, restrictions, planApproval, maxCostPerRun } = agents;
  const row = getDb()
    .select({ permissions, tools, enabledSkills, restrictions, planApproval, maxCostPerRun })
    .from(agents)
    .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId)))
    .get();
  return row ?? NO_LIMITS;
}

/** Those under which the task's agent works now. */
export function ownLimits(task: AgentTask): AgentLimits {
  const { agentPermissions, agentToolWhitelist, enabledSkills } = task;
  return {
    ...storedLimits(task.workspaceId, task.agentId),
    ...(agentPermissions?.length && { permissions: agentPermissions }),
    ...(agentToolWhitelist?.length && { tools: agentToolWhitelist }),
    ...(enabledSkills?.length && { enabledSkills }),
  };
}

function listExcess(what: string, given: string[] | null, allowed: string[] | null): string[] {
  if (!allowed?.length) return [];
  if (!given?.length) return [`${what} without restrictions`];
  const more = given.filter((entry) => !allowed.includes(entry));
  return more.length > 0 ? [`the ${what} ${more.join(', ')}`] : [];
}

/** What an agent with `limits` may do and one with `bounds` may not, in words for the model; empty when nothing. */
export function excessOver(limits: AgentLimits, bounds: AgentLimits): string {
  const lifted = bounds.restrictions.filter((restriction) => !limits.restrictions.includes(restriction));
  const skipsApproval = bounds.planApproval === 'require_approval' && limits.planApproval === 'auto';
  const spendsMore = (limits.maxCostPerRun ?? Infinity) > (bounds.maxCostPerRun ?? Infinity);
  return [
    ...listExcess('permissions', limits.permissions, bounds.permissions),
    ...listExcess('tools', limits.tools, bounds.tools),
    ...listExcess('kinds of connections', limits.enabledSkills, bounds.enabledSkills),
    ...lifted.map((restriction) => `freedom from the restriction "${restriction}"`),
    ...(skipsApproval ? ['plans that need no approval'] : []),
    ...(spendsMore ? ['a higher budget'] : []),
  ].join('; ');
}

export const isLimited = (task: AgentTask): boolean => excessOver(NO_LIMITS, ownLimits(task)) !== '';

/** Why the task's agent may not leave an agent with these limits; undefined when it may. */
export function grantRefusal(task: AgentTask, limits: AgentLimits): string | undefined {
  const excess = excessOver(limits, ownLimits(task));
  if (!excess) return undefined;
  return `You cannot give an agent what you lack yourself: ${excess}. Only the owner can.`;
}

/** Why the task's agent may not leave work for that agent to do; undefined when it may. */
export function delegationRefusal(task: AgentTask, agentId: string): string | undefined {
  // These never carry out a run: any agent of the workspace may stand in for them.
  const isStoodInFor = [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX].some((start) =>
    agentId.startsWith(start),
  );
  const excess = excessOver(
    isStoodInFor ? NO_LIMITS : storedLimits(task.workspaceId, agentId),
    ownLimits(task),
  );
  if (!excess) return undefined;
  return `You cannot hand work to an agent that has what you lack yourself: ${excess}. Only the owner can.`;
}

/** For what comes to the same as starting a playbook or running code, only later: it takes the same permission. */
export function executionRefusal(task: AgentTask, what: string): string | undefined {
  const { permissions } = ownLimits(task);
  if (permissions.length === 0 || permissions.includes('execute_playbooks')) return undefined;
  return `Agent lacks "execute_playbooks" permission for ${what}`;
}

/** Limits that belong to this piece of work and not to its agent: whatever it leaves for later would be rid of them. */
export const hasLimitsOfItsOwn = (task: AgentTask): boolean =>
  Boolean(task.roomScope || task.allowedToolNames || task.deniedSideEffects?.length);

/** Why the task's agent may not say what is to be done in a to-do that an agent or a playbook works on. */
export function assignmentRefusal(
  task: AgentTask,
  { assignedAgentId, playbookId }: { assignedAgentId: string | null; playbookId: string | null },
): string | undefined {
  if ((assignedAgentId || playbookId) && hasLimitsOfItsOwn(task)) {
    return 'This work has limits that a to-do would not have, so it cannot assign one. Leave it to the owner.';
  }
  const refusal = playbookId ? executionRefusal(task, 'a to-do that runs a playbook') : undefined;
  return refusal ?? (assignedAgentId ? delegationRefusal(task, assignedAgentId) : undefined);
}
