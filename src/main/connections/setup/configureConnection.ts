import { roomBindings } from '#main/contracts/roomBindings.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { withOAuthFlowLock } from '../authorization/oauthFlowLock.ts';
import { fillParts, sealConnectionConfig } from '../bridge/connectionConfig.ts';
import { forgetChallenge } from '../bridge/signIn/challenges.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { getIntegrationId } from '../catalog/integrationCatalog.ts';
import {
  CLIENT_INFO_KEY,
  deleteConnectionCredential,
  RESOURCE_METADATA_KEY,
  storeConnectionCredential,
  TOKENS_KEY,
} from '../vault/connectionCredentials.ts';
import { announceConnected, bringUp, settingUp } from './bringUp.ts';
import { catalogColumns, catalogTemplateOf, requireConnection, updateConnection } from './connectionRow.ts';

export interface ConfigureInput {
  id: string;
  /** The stored one without it. */
  config?: ConnectionConfig | undefined;
  /** Fields that are not given keep their stored value. */
  credentials?: Record<string, string> | undefined;
}

const NO_PACKAGE = {
  installedVersion: null,
  packageDigest: null,
  latestVersion: null,
  latestDigest: null,
  auditStatus: null,
  auditResult: null,
};

/** Stores how a connection is reached, and connects it. */
export function configureConnection({ id, config, credentials = {} }: ConfigureInput): Promise<number> {
  return withOAuthFlowLock(id, async () => {
    const { config: previous } = requireConnection(id);
    roomBindings.invalidateProgramRoomSetupBindingsForConnection(
      id,
      'This connection configuration changed. Check it again before the room uses it.',
    );
    for (const [field, value] of Object.entries(credentials)) storeConnectionCredential(id, field, value);

    const previousServer = serverOf(fillParts(id, previous));
    const sealed = config ? replaceConfig(id, previous, config) : previous;
    const template = catalogTemplateOf(sealed);
    updateConnection(id, {
      config: sealed,
      status: 'connecting',
      ...catalogColumns(template),
      grantedPermissions: template?.permissions ?? null,
      ...(getIntegrationId(sealed) !== getIntegrationId(previous) && NO_PACKAGE),
      // What runs unasked was allowed to the server that was there, not to the one that takes its place.
      ...(serverOf(fillParts(id, sealed)) !== previousServer && { autoApprovalTools: null }),
    });
    mcpBridge.clearPermissionCache(id);

    return settingUp(id, async () => {
      const toolCount = await bringUp(id, sealed);
      announceConnected(id, toolCount);
      return toolCount;
    });
  });
}

/** The same text for as long as a connection leads to the same server. */
function serverOf(config: ConnectionConfig): string {
  switch (config.transport) {
    case 'stdio':
      return JSON.stringify([config.command, ...config.args]);
    case 'http':
    case 'remote':
      return config.url;
    case 'builtin':
      return config.integrationId;
  }
}

function replaceConfig(id: string, previous: ConnectionConfig, next: ConnectionConfig): ConnectionConfig {
  const urlOf = (config: ConnectionConfig) => {
    const filled = fillParts(id, config);
    return filled.transport === 'remote' ? filled.url : null;
  };
  const previousUrl = urlOf(previous);
  // The window sends back references to values it never saw; older rows may still hold those values themselves.
  sealConnectionConfig(id, previous);
  if (previousUrl !== null && previousUrl !== urlOf(next)) {
    // A sign-in is for one server only.
    deleteConnectionCredential(id, TOKENS_KEY);
    deleteConnectionCredential(id, CLIENT_INFO_KEY);
    deleteConnectionCredential(id, RESOURCE_METADATA_KEY);
    forgetChallenge(id);
  }
  return sealConnectionConfig(id, next);
}
