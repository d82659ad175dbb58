import { eq } from 'drizzle-orm';
import { connections, getDb, isDbAvailable } from '#main/db/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { getIntegrationId } from '../catalog/templateFor.ts';
import { FORCE_CONFIRM_TOOLS } from './contracts/financialTools.ts';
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
