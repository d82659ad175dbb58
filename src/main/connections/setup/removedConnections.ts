import { z } from 'zod';
import { connections, getAppSetting, getDb, setAppSetting } from '#main/db/index.ts';
import { noteCauseRemoved } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { getIntegrationId } from '../catalog/integrationCatalog.ts';

const REMOVED_KEY = 'removed_connections';
const RemovedSchema = z.record(z.string(), z.string()).catch({});

const readRemoved = () => RemovedSchema.parse(JSON.parse(getAppSetting(REMOVED_KEY) ?? '{}'));

const isConnected = (integrationId: string): boolean =>
  getDb()
    .select({ config: connections.config })
    .from(connections)
    .all()
    .some(({ config }) => getIntegrationId(config) === integrationId);

/**
 * Called once the connection is gone. Of several accounts at one service nobody knows which comes back, so what waits
 * for this one goes on as soon as it can do without.
 */
export function rememberRemoved(connectionId: string, config: ConnectionConfig, name: string): void {
  const integrationId = getIntegrationId(config);
  if (!integrationId || isConnected(integrationId)) {
    noteCauseRemoved(connectionId, `${name} was removed.`);
    return;
  }
  setAppSetting(REMOVED_KEY, JSON.stringify({ ...readRemoved(), [integrationId]: connectionId }));
}

/**
 * The id of a connection that is being added. Workflows name their connections by id: a service that was removed and is
 * added again gets its old one, so that they find it.
 */
export function newConnectionId(config: ConnectionConfig): string {
  const integrationId = getIntegrationId(config);
  const { [integrationId ?? '']: before, ...others } = readRemoved();
  if (!integrationId || !before || isConnected(integrationId)) return generateId();
  setAppSetting(REMOVED_KEY, JSON.stringify(others));
  return before;
}
