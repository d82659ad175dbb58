import { connections, getDb, isDbAvailable } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { configOf } from '#shared/integrationTemplate.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { markNeedsReauth } from '../bridge/connectionStatus.ts';
import { failureLevel } from '../bridge/errors/classifyConnectionError.ts';
import { builtinNeedsSignIn, builtinSignInMissing } from '../bridge/signIn/builtinSignIn.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { announceConnected, recordFailure } from './bringUp.ts';
import {
  insertCatalogConnection,
  updateConnection,
  type ConnectionRow,
  catalogTemplateOf,
} from './connectionRow.ts';
import { newConnectionId } from './removedConnections.ts';

// Connections belong to the account: the workspace that these functions are given narrows nothing.

const log = createLogger('builtin-connections');

/** The connection that stands for an integration of the catalog: a connected one, else the oldest. */
export function findBuiltinConnection(
  _workspaceId: string,
  integrationId: string,
): Pick<ConnectionRow, 'id' | 'status' | 'config'> | null {
  const { id, status, config } = connections;
  const rows = getDb()
    .select({ id, status, config })
    .from(connections)
    .all()
    .filter((row) => catalogTemplateOf(row.config)?.id === integrationId);
  return rows.find((row) => row.status === 'connected') ?? rows[0] ?? null;
}

export function builtinConfigFor(integrationId: string): ConnectionConfig | null {
  const template = findTemplate(integrationId);
  return template && configOf(template);
}

/** Connects in the background, where nobody is asked to sign in. The row tells what came of it. */
export function fireBuiltinConnect(
  connectionId: string,
  config: ConnectionConfig,
  integrationId: string,
): void {
  updateConnection(connectionId, { status: 'connecting' });
  mcpBridge
    .connect(connectionId, config, { interactive: false })
    .then(
      (tools) => announceConnected(connectionId, tools.length),
      (err: unknown) => {
        log[failureLevel(err)]({ err, integrationId }, 'builtin connection failed to connect (non-fatal)');
        if (isDbAvailable()) recordFailure(connectionId, err);
      },
    )
    .catch((err: unknown) => log.warn({ err, integrationId }, 'What came of connecting was not recorded'));
}

/** The id of the new connection, which is still connecting; null for an integration that the catalog lacks. */
export function installBuiltinConnection(_workspaceId: string, integrationId: string): string | null {
  const template = findTemplate(integrationId);
  if (!template) {
    log.warn({ integrationId }, 'unknown integration; skipping builtin connection');
    return null;
  }
  const id = newConnectionId(configOf(template));
  fireBuiltinConnect(id, insertCatalogConnection(id, template), integrationId);
  return id;
}

/** Gives each integration a connection, as far as that goes without the owner. Answers the ids of the new ones. */
export function ensureBuiltinConnections(workspaceId: string, integrationIds: readonly string[]): string[] {
  return integrationIds.flatMap((integrationId) => {
    const existing = findBuiltinConnection(workspaceId, integrationId);
    if (existing) {
      if (existing.status === 'error') tryAgain(existing.id, integrationId);
      return [];
    }
    if (builtinNeedsSignIn(integrationId)) {
      log.info({ integrationId }, 'integration needs sign-in; leaving it for the user to connect');
      return [];
    }
    return installBuiltinConnection(workspaceId, integrationId) ?? [];
  });
}

function tryAgain(connectionId: string, integrationId: string): void {
  if (builtinSignInMissing(connectionId, integrationId)) {
    markNeedsReauth(connectionId);
    return;
  }
  const config = builtinConfigFor(integrationId);
  if (config) fireBuiltinConnect(connectionId, config, integrationId);
}
