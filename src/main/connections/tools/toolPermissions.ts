import { eq } from 'drizzle-orm';
import { connections, getDb, isDbAvailable } from '#main/db/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import { FORCE_CONFIRM_TOOLS } from './contracts/inferToolContract.ts';
import { getMcpToolAnnotations } from './toolLookups.ts';

/** Reads again what the owner allows a connection. Call it whenever one of these columns changed. */
export function clearPermissionCache(state: BridgeState, connectionId: string): void {
  const { grantedPermissions: granted, revoked, dryRun, autoApprovalTools } = connections;
  const row = getDb()
    .select({ granted, revoked, dryRun, autoApprovalTools })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  if (row) {
    const flags = { revoked: Boolean(row.revoked), dryRun: Boolean(row.dryRun) };
    state.permissionCache.set(connectionId, { ...row, ...flags });
  } else {
    state.permissionCache.delete(connectionId);
  }
}

/** Whether a tool runs without asking the owner. `isToolForceConfirm` counts more. */
export function isToolAutoApproved(state: BridgeState, connectionId: string, bareName: string): boolean {
  if (getMcpToolAnnotations(state, connectionId, bareName)?.readOnlyHint === true) return true;
  const approved = state.permissionCache.get(connectionId)?.autoApprovalTools ?? [];
  return approved.includes('*') || approved.includes(bareName);
}

/** Whether a tool asks the owner every time, whatever was approved before. */
export function isToolForceConfirm(connectionId: string, bareName: string): boolean {
  const integrationId = integrationIdOf(connectionId);
  return integrationId !== null && (FORCE_CONFIRM_TOOLS[integrationId]?.has(bareName) ?? false);
}

/** Whether the integration catalog bars a tool altogether. */
export function isToolExcluded(connectionId: string, bareName: string): boolean {
  const integrationId = integrationIdOf(connectionId);
  return integrationId !== null && (findTemplate(integrationId)?.excludeTools?.includes(bareName) ?? false);
}

function integrationIdOf(connectionId: string): string | null {
  if (!isDbAvailable()) return null;
  const row = getDb()
    .select({ config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  return getIntegrationId(row?.config);
}

type ToolPermission = { allowed: true; warning?: string } | { allowed: false; reason: string };

/** What a connection was granted when it was installed. Only an explicit false forbids anything. */
type PermissionManifest = Readonly<
  Partial<Record<'network' | 'filesystem' | 'exec' | 'env' | 'system', boolean>>
>;

/** May a connection's tool run at all? A warning does not stop the call. */
export function checkToolPermission(
  granted: PermissionManifest | null | undefined,
  toolAnnotations: { readOnlyHint?: boolean; destructiveHint?: boolean } | null | undefined,
  revoked: boolean,
): ToolPermission {
  if (revoked) return { allowed: false, reason: 'Connection has been revoked' };
  if (toolAnnotations?.readOnlyHint === true) return { allowed: true };
  if (!granted) {
    const warning = 'Custom MCP server tool requires approval — no permission manifest available';
    return { allowed: true, warning };
  }
  if (toolAnnotations?.destructiveHint === true && granted.exec === false) {
    return {
      allowed: false,
      reason: 'Destructive operation blocked: exec permission has been revoked',
    };
  }
  if (toolAnnotations?.readOnlyHint === false && granted.filesystem === false) {
    return {
      allowed: true,
      warning: 'Tool may modify files but filesystem permission is not granted',
    };
  }
  return { allowed: true };
}
