import { eq } from 'drizzle-orm';
import {
  BROWSER_INTEGRATION_ID,
  getIntegrationId,
  mcpBridge,
  type FullCatalogEntry,
} from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import type { McpPartition } from '../../turn/hooks.ts';

const log = createLogger('context-builder');

export interface TurnConnections {
  /** Null for a turn without connections. */
  partition: McpPartition | null;
  catalog: FullCatalogEntry[];
  /** One of them is the browser that agents drive. */
  canBrowse: boolean;
}

/** The connections that a turn may use, whatever workspace they were made in. */
export function turnConnections({ workspaceId, roomScope, enabledSkills }: AgentTask): TurnConnections {
  const inRoom = roomScope && programRooms.getProgramRoomAccessSet(workspaceId, roomScope).connectionIds;
  const isReachable = (id: string): boolean => !inRoom || inRoom.has(id);
  const connected = getDb()
    .select({ id: connections.id, config: connections.config })
    .from(connections)
    .where(eq(connections.status, 'connected'))
    .all()
    .filter(({ id }) => isReachable(id));
  if (connected.length === 0) return { partition: null, catalog: [], canBrowse: false };

  const all = mcpBridge.getConnectionIdsByActivationMode(enabledSkills?.length ? enabledSkills : undefined);
  const partition: McpPartition = {
    alwaysIds: all.alwaysIds.filter(isReachable),
    whenRelevantIds: all.whenRelevantIds.filter(isReachable),
    manualIds: all.manualIds.filter(isReachable),
  };
  const ids = Object.values(partition).flat();
  log.info(
    {
      always: partition.alwaysIds.length,
      whenRelevant: partition.whenRelevantIds.length,
      manual: partition.manualIds.length,
    },
    'MCP connections partitioned by activation mode',
  );
  return {
    partition,
    catalog: mcpBridge.getFullCatalog(ids),
    canBrowse: connected.some(
      ({ id, config }) => ids.includes(id) && getIntegrationId(config) === BROWSER_INTEGRATION_ID,
    ),
  };
}
