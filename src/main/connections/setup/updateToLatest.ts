/*
 * Moves one integration-based connection to another package version and returns the tool count of
 * the restarted server. Control runs through three stages: approve a version, disconnect the
 * running server, then bring the new one up inside `settingUp`. The connection row carries the
 * state between them, and its installed version is put back if the start fails.
 */
import { timestamp } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import { approveVersion, securityColumns } from '../packages/checkedVersion.ts';
import { packageOf } from '../packages/packageRegistries.ts';
import { bringUp, settingUp } from './bringUp.ts';
import { requireConnection, updateConnection } from './connectionRow.ts';
import { logAuditEvent } from './logAuditEvent.ts';

/**
 * Starts the server of a connection anew in the latest version of its package, or in the pinned one. The
 * running one is stopped only after the new version was checked.
 */
export async function updateToLatest(connectionId: string): Promise<number> {
  const connection = requireConnection(connectionId);
  const integrationId = getIntegrationId(connection.config);
  if (!integrationId) throw new Error('Not an integration-based connection');
  const template = findTemplate(integrationId);
  if (!template) throw new Error('Integration template not found');
  const serverPackage = packageOf(template);
  const wanted = connection.pinnedVersion ?? undefined;
  // Comes before the disconnect, so a refused version throws while the old server still runs.
  // Without a package, `approved` stays falsy and no version columns are written for it.
  const approved =
    serverPackage &&
    (await approveVersion(connectionId, template, serverPackage, { wanted, interactive: true }));

  await mcpBridge.disconnect(connectionId);
  updateConnection(connectionId, {
    status: 'connecting',
    ...(approved && { installedVersion: approved.version }),
  });
  return settingUp(connectionId, async () => {
    let toolCount: number;
    try {
      toolCount = await bringUp(connectionId, connection.config);
    } catch (error) {
      // The next attempt starts what worked before.
      updateConnection(connectionId, { installedVersion: connection.installedVersion });
      // Rethrowing skips the event, the security columns and the audit entry below, so those
      // describe successful starts only.
      throw error;
    }
    eventBus.emit({ type: 'connection.connected', connectionId, toolCount });
    if (approved) {
      updateConnection(connectionId, {
        ...securityColumns(approved.security),
        latestVersion: null,
        latestDigest: null,
        lastVersionCheck: timestamp(),
      });
    }
    logAuditEvent(connectionId, 'update', `Updated ${connection.name} to latest version`);
    return toolCount;
  });
}
