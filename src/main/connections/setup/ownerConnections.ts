import { eq } from 'drizzle-orm';
import { browserHost } from '#main/contracts/browserHost.ts';
import { roomBindings } from '#main/contracts/roomBindings.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ConnectionSchema, type Connection } from '#shared/schemas/connection.ts';
import { type ConnectionConfig, isDatabaseConnection } from '#shared/schemas/connectionConfig.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { endProviderAccess } from '../authorization/endProviderAccess.ts';
import { withOAuthFlowLock } from '../authorization/oauthFlowLock.ts';
import { concealConfig, sealConnectionConfig } from '../bridge/connectionConfig.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { deleteConnectionCredentials } from '../vault/connectionCredentials.ts';
import { announceConnected, bringUp, settingUp } from './bringUp.ts';
import {
  requireConnection,
  updateConnection,
  type ConnectionRow,
  catalogColumns,
  catalogTemplateOf,
} from './connectionRow.ts';
import { logAuditEvent } from './logAuditEvent.ts';
import { newConnectionId, rememberRemoved } from './removedConnections.ts';

const log = createLogger('connections');

/** The connections as the window may see them. They belong to the account, not to one workspace. */
export function listConnections(): Connection[] {
  return getDb()
    .select()
    .from(connections)
    .all()
    .filter((row) => !isDatabaseConnection(row))
    .flatMap((row) => {
      const connection = ConnectionSchema.safeParse(forWindow(row));
      if (connection.success) return [connection.data];
      log.warn({ connectionId: row.id }, 'Stored connection could not be read');
      return [];
    });
}

/** Keys stay here, also those that older rows hold in the clear. */
const forWindow = ({ lastUsed, config, ...row }: ConnectionRow) => ({
  ...row,
  config: concealConfig(config),
  ...(lastUsed && { lastUsed }),
});

export interface NewConnection {
  name: string;
  type: string;
  description: string;
  status: Connection['status'];
  config: ConnectionConfig;
}

/** Stores only the row: the owner signs in or configures it next. */
export function createConnection({ config, ...connection }: NewConnection): Connection {
  const template = catalogTemplateOf(config);
  const row = getDb().transaction((tx) => {
    const id = newConnectionId(config);
    return tx
      .insert(connections)
      .values({
        id,
        workspaceId: DEFAULT_WORKSPACE_ID,
        ...connection,
        config: sealConnectionConfig(id, config),
        ...catalogColumns(template),
        grantedPermissions: template?.permissions ?? null,
        activationMode: template?.activationDefault ?? 'when_relevant',
        createdAt: timestamp(),
      })
      .returning()
      .get();
  });
  return ConnectionSchema.parse(forWindow(row));
}

/** Brings an existing connection up, also one that is up already. */
export async function testConnection(connectionId: string): Promise<number> {
  const { config } = requireConnection(connectionId);
  return withOAuthFlowLock(connectionId, () => {
    updateConnection(connectionId, { status: 'connecting' });
    return settingUp(connectionId, async () => {
      const toolCount = await bringUp(connectionId, config);
      announceConnected(connectionId, toolCount);
      return toolCount;
    });
  });
}

/** Removes a connection with its credentials, what rooms copied from it, and what the owner granted it at the provider. */
export async function removeConnection(connectionId: string): Promise<void> {
  const { name, config } = requireConnection(connectionId);
  await endProviderAccess(connectionId);
  // Right before the row goes: the provider may have taken its time, and the connection come back.
  await mcpBridge.disconnect(connectionId);
  getDb().transaction((tx) => {
    tx.delete(connections).where(eq(connections.id, connectionId)).run();
    deleteConnectionCredentials(connectionId);
    roomBindings.forgetConnectionInRooms(connectionId);
    rememberRemoved(connectionId, config, name);
  });
  logAuditEvent(connectionId, 'uninstall', name);
  await browserHost.deleteProfile(connectionId);
}

export function renameConnection(connectionId: string, name: string): void {
  requireConnection(connectionId);
  updateConnection(connectionId, { name });
}

export interface ToolSettings {
  disabledTools: string[];
  /** `*` alone stands for every tool; null for none. */
  autoApprovalTools: string[] | null;
}

export function updateToolSettings(connectionId: string, settings: ToolSettings): void {
  requireConnection(connectionId);
  updateConnection(connectionId, settings);
  mcpBridge.clearPermissionCache(connectionId);
}
