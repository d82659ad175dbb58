/*
 * Switches a connection's stored config to the remote transport and then brings it up, returning
 * the number of tools. The remote address comes from the present config or from its catalog
 * template. The row is rewritten before `bringUp` starts, and both steps run under the
 * connection's flow lock.
 */
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { findTemplate, INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import { announceConnected, bringUp, settingUp } from '../setup/bringUp.ts';
import { catalogColumns, requireConnection, updateConnection } from '../setup/connectionRow.ts';
import { withOAuthFlowLock } from './oauthFlowLock.ts';

/** Turns a connection into one to a remote server that signs the owner in, and connects it. */
export async function startRemoteOAuth(connectionId: string): Promise<number> {
  const { config } = requireConnection(connectionId);
  const url = remoteUrlOf(config);
  // Stops before anything is written, for example for a `stdio` config or a built-in one whose
  // template has no remote address.
  if (!url) throw new Error('This integration does not support remote OAuth');
  const template = INTEGRATION_CATALOG.find(({ remoteUrl }) => remoteUrl === url) ?? null;
  // A connection that is remote already keeps its own client id, even an absent one; the
  // template's id serves only those that switch.
  const oauthClientId = config.transport === 'remote' ? config.oauthClientId : template?.oauthClientId;
  const remote: ConnectionConfig = {
    transport: 'remote',
    url,
    ...(oauthClientId && { oauthClientId }),
    ...(template && { integrationId: template.id }),
  };

  return withOAuthFlowLock(connectionId, async () => {
    // Without a matching template, this update leaves the catalog columns and the granted
    // permissions alone.
    updateConnection(connectionId, {
      config: remote,
      status: 'connecting',
      ...(template && { ...catalogColumns(template), grantedPermissions: template.permissions }),
    });
    return settingUp(connectionId, async () => {
      const toolCount = await bringUp(connectionId, remote);
      announceConnected(connectionId, toolCount, 'Remote OAuth — ');
      return toolCount;
    });
  });
}

function remoteUrlOf(config: ConnectionConfig): string | undefined {
  switch (config.transport) {
    case 'remote':
      return config.url;
    case 'builtin':
      return findTemplate(config.integrationId)?.remoteUrl;
    case 'stdio':
    case 'http':
      return undefined;
  }
}
