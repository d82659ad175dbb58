import { toolFacts } from '#shared/tools/index.ts';
import type { PermissionCategory } from './permissionCategories.ts';

export type PermissionDecision = { decision: 'allow' } | { decision: 'deny'; reason: string };

const allow: PermissionDecision = { decision: 'allow' };
const deny = (reason: string): PermissionDecision => ({ decision: 'deny', reason });

/** May this agent call this built-in tool? Without permissions of its own an agent is not restricted. */
export function evaluatePermission(
  toolName: string,
  agentPermissions: readonly string[],
  permissionCategory?: PermissionCategory,
): PermissionDecision {
  if (toolFacts(toolName)?.needsNoPermission || toolName.startsWith('custom_')) return allow;
  if (agentPermissions.length === 0 || !permissionCategory) return allow;
  if (agentPermissions.includes(permissionCategory)) return allow;
  return deny(`Agent lacks "${permissionCategory}" permission for tool "${toolName}"`);
}

/** May this agent call this connection's tool? Without enabled skills it may use every connection. */
export function evaluateMcpPermission(
  toolName: string,
  enabledSkills: readonly string[] | null | undefined,
  connectionSkill: string | null | undefined,
): PermissionDecision {
  if (!enabledSkills?.length) return allow;
  if (!connectionSkill) return deny(`Cannot determine skill category for MCP tool "${toolName}"`);
  if (enabledSkills.includes(connectionSkill)) return allow;
  return deny(`Agent lacks access to "${connectionSkill}" integrations for tool "${toolName}"`);
}
