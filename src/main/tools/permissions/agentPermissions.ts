import type { PermissionCategory } from './permissionCategories.ts';

export type PermissionDecision = { decision: 'allow' } | { decision: 'deny'; reason: string };

const allow: PermissionDecision = { decision: 'allow' };
const deny = (reason: string): PermissionDecision => ({ decision: 'deny', reason });

/** What every turn needs to plan, to report and to ask, whatever its agent may do. */
const ALWAYS_ALLOWED: ReadonlySet<string> = new Set([
  'activate_tools',
  'ask_user',
  'cite_sources',
  'complete_step',
  'create_plan',
  'propose_output_preview',
  'report_progress',
  'request_review',
  'review_plan',
  'revisit_step',
  'search_integration_tools',
  'update_plan',
]);

/** May this agent call this built-in tool? Without permissions of its own an agent is not restricted. */
export function evaluatePermission(
  toolName: string,
  agentPermissions: readonly string[],
  permissionCategory?: PermissionCategory,
): PermissionDecision {
  if (ALWAYS_ALLOWED.has(toolName) || toolName.startsWith('custom_')) return allow;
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
