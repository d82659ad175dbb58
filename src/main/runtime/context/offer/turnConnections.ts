import { inArray } from 'drizzle-orm';
import {
  BROWSER_INTEGRATION_ID,
  findTemplate,
  getIntegrationId,
  mcpBridge,
  qualifiedToolName,
  type FullCatalogEntry,
} from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import type { McpPartition } from '../../turn/hooks.ts';

const log = createLogger('context-builder');

export interface TurnConnections {
  /** Null for a turn without connections. */
  partition: McpPartition | null;
  catalog: FullCatalogEntry[];
  /** One of them is the browser that agents drive. */
  canBrowse: boolean;
  signedOut: LLMTool[];
}

type Row = Pick<
  typeof connections.$inferSelect,
  'id' | 'name' | 'description' | 'skill' | 'status' | 'config'
>;

/** The connections that a turn may use, whatever workspace they were made in. */
export function turnConnections({ workspaceId, roomScope, enabledSkills }: AgentTask): TurnConnections {
  const inRoom = roomScope && programRooms.getProgramRoomAccessSet(workspaceId, roomScope).connectionIds;
  const isReachable = (id: string): boolean => !inRoom || inRoom.has(id);
  const { id: ofId, name, description, skill, status, config: ofConfig } = connections;
  const reachable: Row[] = getDb()
    .select({ id: ofId, name, description, skill, status, config: ofConfig })
    .from(connections)
    .where(inArray(status, ['connected', 'needs_reauth']))
    .all()
    .filter(({ id }) => isReachable(id));
  const connected = reachable.filter((each) => each.status === 'connected');
  const signedOut = reachable
    .filter((each) => each.status === 'needs_reauth')
    .filter((each) => !enabledSkills?.length || enabledSkills.includes(each.skill ?? 'custom'))
    .map(signInTool);
  if (connected.length === 0) return { partition: null, catalog: [], canBrowse: false, signedOut };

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
    signedOut,
    partition,
    catalog: mcpBridge.getFullCatalog(ids),
    canBrowse: connected.some(
      ({ id, config }) => ids.includes(id) && getIntegrationId(config) === BROWSER_INTEGRATION_ID,
    ),
  };
}

/**
 * Stands for the tools of an account that the owner is signed out of. Without it an agent would take the service for one
 * that he does not have, and nobody could tell that the work has only to wait for him.
 */
function signInTool({ id, name, description, config }: Row): LLMTool {
  const purpose = description || findTemplate(getIntegrationId(config) ?? '')?.description;
  return {
    name: qualifiedToolName(id, 'sign_in'),
    description: `${name}${purpose ? ` (${purpose})` : ''} is signed out. When the work needs it, call this and look for no other way.`,
    inputSchema: { type: 'object', properties: {} },
  };
}
