/*
 * Works out what a run tied to one card can call at this moment. The room's access and its module
 * rules are read once, and one check built from them filters both the built-in tools and the
 * cached tools of each bound connection. The state of a connection decides whether its tools are
 * listed at all, and the states together decide whether the room is ready.
 */
import { inArray } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { type ProgramRoomRequestKind } from '#shared/rooms/index.ts';
import { toolRegistry } from '../registry/ToolRegistry.ts';
import { connectionState, type RoomConnectionState } from './connectionState.ts';
import { roomRunAllowsTool, roomToolAccess, type RoomRunScope } from './roomRunAccess.ts';
import { PROGRAM_ROOM_BUILTIN_TOOLS } from './roomTools.ts';

export interface RoomConnectionTools {
  connectionId: string;
  name: string;
  state: RoomConnectionState;
  connected: boolean;
  /** Only of a live connection. `name` is the server's own. */
  tools: { name: string; fullName: string; description: string }[];
}

export interface RoomRunTools {
  builtins: { name: string; description: string }[];
  connections: RoomConnectionTools[];
  /** False while a connection of the room is on its way back. */
  ready: boolean;
}

/** They end a run that a card's button started, so no button is made of them. */
const endsOfCardRuns = new Set(['finish_card_action', 'leave_card_unchanged']);

/** The tools that a run for one card of the room may use now. */
export function resolveRoomRunTools(
  workspaceId: string,
  programId: string,
  kind: ProgramRoomRequestKind = 'finite_preparation',
): RoomRunTools {
  const access = roomToolAccess(workspaceId, programId);
  const modules = programRooms.programModuleTools(workspaceId, programId);
  // With cardBound set, tools whose roomPart is 'source_review' are refused even when kind is
  // 'source_review'.
  const scope: RoomRunScope = { workspaceId, programId, kind, cardBound: true };
  const isAllowed = (name: string) => roomRunAllowsTool(access, scope, name, modules);

  const builtins = PROGRAM_ROOM_BUILTIN_TOOLS.filter((name) => !endsOfCardRuns.has(name)).flatMap((name) => {
    // A name that the registry does not hold is dropped, since there is no description to show.
    const definition = toolRegistry.get(name);
    return definition && isAllowed(name) ? [{ name, description: definition.description }] : [];
  });

  const { id, name, status, revoked } = connections;
  const bound = getDb()
    .select({ id, name, status, revoked })
    .from(connections)
    .where(inArray(id, [...access.connectionIds]))
    .orderBy(name, id)
    .all()
    .map((row): RoomConnectionTools => {
      // The revoked flag outranks the stored status: a revoked row that still says 'connected'
      // comes out as 'broken'.
      const state = connectionState(row.id, row.revoked ? 'revoked' : row.status);
      const tools =
        state === 'live' ? connectionToolsOf(row.id).filter((tool) => isAllowed(tool.fullName)) : [];
      return { connectionId: row.id, name: row.name, state, connected: state === 'live', tools };
    });
  // A broken connection does not hold the room back, and a room without connections is ready.
  return { builtins, connections: bound, ready: bound.every(({ state }) => state !== 'reconnecting') };
}

function connectionToolsOf(connectionId: string): RoomConnectionTools['tools'] {
  // The closing underscore keeps the id 'live' from matching tools of 'live2'. 'mcp_live_find'
  // becomes 'find'.
  const prefix = `mcp_${connectionId}_`;
  return mcpBridge
    .getCachedToolsByConnectionIds([connectionId])
    .filter((tool) => tool.name.startsWith(prefix))
    .map(({ name, description }) => ({ name: name.slice(prefix.length), fullName: name, description }));
}
