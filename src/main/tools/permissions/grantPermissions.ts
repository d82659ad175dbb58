import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb } from '#main/db/index.ts';
import { PERMISSION_CATEGORIES, type PermissionCategory } from './permissionCategories.ts';

const PermissionsSchema = z.array(z.enum(PERMISSION_CATEGORIES));

export type Grant = { permissions: PermissionCategory[] } | { error: string };

/**
 * The permissions that the agent of a task may give to an agent. An empty list lifts every restriction, so
 * a list that can't be read is refused, and an agent with permissions gives only what it has itself.
 */
export function grantPermissions(task: AgentTask, requested: unknown): Grant {
  const { data: permissions } = PermissionsSchema.safeParse(requested);
  if (!permissions) {
    return { error: `permissions must be a list of any of: ${PERMISSION_CATEGORIES.join(', ')}` };
  }
  const own = permissionsOfAgent(task);
  if (own.length === 0) return { permissions };
  const lacking = permissions.filter((permission) => !own.includes(permission));
  if (permissions.length > 0 && lacking.length === 0) return { permissions };
  return {
    error:
      lacking.length > 0
        ? `You cannot grant permissions that you lack yourself: ${lacking.join(', ')}`
        : `You cannot create or leave an agent without restrictions. Grant at least one of: ${own.join(', ')}`,
  };
}

/** For an agent that is created without a word about permissions: no more than its creator has. */
export const inheritedPermissions = (task: AgentTask): string[] => permissionsOfAgent(task);

/** Empty: not restricted. */
function permissionsOfAgent(task: AgentTask): string[] {
  if (task.agentPermissions?.length) return task.agentPermissions;
  const row = getDb()
    .select({ permissions: agents.permissions })
    .from(agents)
    .where(and(eq(agents.id, task.agentId), eq(agents.workspaceId, task.workspaceId)))
    .get();
  return row?.permissions ?? [];
}
