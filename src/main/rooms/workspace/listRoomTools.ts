/*
 * Builds the owner's view of a room's tools: those of its bound accounts, the built-in groups, and
 * the grants that no listed tool shows. Each account tool's permission comes from the approval
 * decision, fed with its effect, its switches and any grant. Last-use times are read from the
 * execution traces of the room's chat and joined by tool name. Nothing is stored here, so a
 * revoked grant shows at the next listing.
 */
import { inArray } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb, getSqlite } from '#main/db/index.ts';
import { listProgramRoomActionGrants, revokeProgramRoomActionGrant } from '#main/engine/index.ts';
import { PROGRAM_ROOM_SESSION_TOOLS } from '#main/tools/index.ts';
import { decideAct } from '#shared/approval/index.ts';
import type {
  RoomAccountTool,
  RoomToolEffect,
  RoomToolPermission,
  RoomToolsView,
} from '#shared/rooms/index.ts';
import { toolsWhere, type ToolFacts } from '#shared/tools/index.ts';
import { roomRow } from '../definitions/roomBinding.ts';
import { listProgramSourceBindings } from '../setup/sources.ts';

const LAST_USED_WINDOW_MS = 30 * 24 * 60 * 60 * 1000;
/**
 * Together with the 30-day window this bounds the scan. An empty last-use time therefore means
 * "not found among these traces", not "never used".
 */
const MAX_TRACES = 300;

type SideEffect = NonNullable<ReturnType<typeof mcpBridge.getMcpToolSideEffects>>;

/**
 * Keyed by the full union, so a side effect added to the bridge fails type checking until it is
 * given a place here.
 */
const EFFECT: Readonly<Record<SideEffect, RoomToolEffect>> = {
  none: 'reads',
  internal_read: 'reads',
  external_read: 'reads',
  internal_write: 'internal',
  external_write: 'changes',
  external_send: 'sends',
  destructive: 'deletes',
  financial: 'money',
};

/** What a room can do without any account, and the tools that do it. */
const BUILTIN_GROUPS: readonly [label: string, RoomToolEffect, RoomToolPermission, tools: string[]][] = [
  ['Search the web', 'reads', 'free', toolsWhere(({ setting }) => setting?.category === 'web')],
  ["Read the room's documents and knowledge", 'reads', 'free', toolsWhere(readsWorkspace)],
  ["Review the room's sources", 'reads', 'free', [...PROGRAM_ROOM_SESSION_TOOLS]],
  ['Prepare cards', 'internal', 'free', toolsWhere(({ roomPart }) => roomPart === 'card')],
  ['Write documents', 'internal', 'free', ['publish_room_artifact']],
  ['Remember your rules', 'internal', 'free', ['remember_rule']],
  ["Send a card's reply", 'sends', 'every_time', ['send_room_reply']],
];

/**
 * Has to stay a function declaration: `BUILTIN_GROUPS` above uses it while the module loads, when
 * a `const` at this spot would not be set yet.
 */
function readsWorkspace({ class: toolClass, setting }: ToolFacts): boolean {
  return toolClass === 'read' && (setting?.category === 'workspace' || setting?.category === 'documents');
}

/** As the next call of the tool will be decided. Only its recipients are not known yet. */
function permissionFor(
  effect: SideEffect | null | undefined,
  asksEachTime: boolean,
  isOff: boolean,
  isGranted: boolean,
): RoomToolPermission {
  // Comes before the decision, so neither a grant nor a harmless effect can make a switched-off
  // tool look usable.
  if (isOff) return 'off';
  const { answer, because, mayStand } = decideAct(
    { effect: effect ?? undefined, asksEachTime },
    { isOwnerHere: true, isInRoom: true, allowed: isGranted ? 'this_kind' : undefined },
  );
  // A harmless call is free with or without a grant; any other call that may go ahead is shown as
  // `always`. Below, `ask` means that an approval could stand for later calls, `every_time` that
  // it could not.
  if (answer === 'do') return because === 'harmless' ? 'free' : 'always';
  return mayStand ? 'ask' : 'every_time';
}

/** From a tool's name to the time of its last call. Only the names leave the store, not the traces. */
export function lastToolUse(workspaceId: string, programId: string): Map<string, string> {
  const room = roomRow(workspaceId, programId);
  if (!room) return new Map();
  // The inner query takes the newest traces first, then each trace is unfolded into its events. A
  // trace that is not a valid JSON array is replaced by `[]` and yields no rows. The `CASE` in the
  // outer `WHERE` keeps `->>` away from events that are not objects, since a bare string there
  // would raise a JSON error; without an `ELSE` such events give NULL and drop out.
  const uses = getSqlite()
    .prepare<[string, string], [tool: string, at: string]>(
      `SELECT event.value ->> 'tool' AS tool, max(message.created_at)
       FROM (SELECT created_at, execution_trace AS trace FROM chat_messages
             WHERE session_id = ? AND created_at >= ? AND execution_trace IS NOT NULL
             ORDER BY created_at DESC LIMIT ${MAX_TRACES}) AS message,
         jsonb_each(CASE WHEN trace GLOB '[[]*' AND json_valid(trace) THEN trace ELSE '[]' END) AS event
       WHERE CASE WHEN event.type = 'object'
         THEN event.value ->> 'type' = 'tool_call' AND json_type(event.value, '$.tool') = 'text' END
       GROUP BY tool`,
    )
    .raw()
    .all(room.sessionId, new Date(Date.now() - LAST_USED_WINDOW_MS).toISOString());
  // `raw()` returns each row as a `[tool, at]` pair, which is the shape the `Map` constructor
  // takes.
  return new Map(uses);
}

/** What the room can use, what each tool needs of the owner, and when it was last used. */
export function listRoomTools(workspaceId: string, programId: string): RoomToolsView {
  const lastUse = lastToolUse(workspaceId, programId);
  const room = roomRow(workspaceId, programId);
  // Without a room there are no grants, but bound accounts and built-in groups are still listed.
  const grants = room ? listProgramRoomActionGrants(workspaceId, room.id) : [];
  const boundIds = listProgramSourceBindings(workspaceId, programId).map(({ connectionId }) => connectionId);

  const { id, type, name, status, disabledTools } = connections;
  const accounts = getDb()
    .select({ connectionId: id, app: type, account: name, status, switchedOff: disabledTools })
    .from(connections)
    .where(inArray(id, boundIds))
    .orderBy(name, id)
    .all()
    .map(({ switchedOff, ...account }) => {
      const { connectionId } = account;
      const tools = mcpBridge.getToolsForConnection(connectionId).map((tool): RoomAccountTool => {
        // This one name is the key for the effect, the grant and the last use. Tool `search` of
        // connection `c1` becomes `mcp_c1_search`; a different form would lose all three.
        const qualifiedName = `mcp_${connectionId}_${tool.name}`;
        const effect = mcpBridge.getMcpToolSideEffects(qualifiedName);
        const grant = grants.find((it) => it.toolName === qualifiedName && it.connectionKey === connectionId);
        const permission = permissionFor(
          effect,
          mcpBridge.isToolForceConfirm(connectionId, tool.name),
          switchedOff?.includes(tool.name) ?? false,
          grant !== undefined,
        );
        // The grant is attached only where it decides the outcome. On a tool that is off, free or
        // asks every time, `grantId` stays null and the grant is listed under `otherGrants`, where
        // it can still be found and revoked.
        return {
          qualifiedName,
          name: tool.name,
          description: tool.description,
          effect: effect ? EFFECT[effect] : 'unknown',
          permission,
          grantId: grant && permission === 'always' ? grant.id : null,
          lastUsedAt: lastUse.get(qualifiedName) ?? null,
        };
      });
      return { ...account, tools };
    });

  // Also holds the nulls of tools without a shown grant; they match no grant id.
  const shown = new Set(accounts.flatMap(({ tools }) => tools.map(({ grantId }) => grantId)));
  return {
    accounts,
    builtin: BUILTIN_GROUPS.map(([label, effect, permission, tools]) => {
      // Tools without a recorded use drop out. ISO times sort as text in order of time, so the
      // last one is the group's latest use, and an empty group gives null.
      const times = tools.flatMap((tool) => lastUse.get(tool) ?? []);
      return { label, effect, permission, lastUsedAt: times.toSorted().at(-1) ?? null };
    }),
    otherGrants: grants
      .filter((grant) => !shown.has(grant.id))
      .map((grant) => ({ grantId: grant.id, toolName: grant.toolName, connectionKey: grant.connectionKey })),
  };
}

/** The tool asks again from its next call on. */
export function revokeRoomToolGrant(
  workspaceId: string,
  programId: string,
  grantId: string,
): { revoked: boolean } {
  const room = roomRow(workspaceId, programId);
  // The room is looked up from the Program and its id goes along with the grant id, so the grant
  // is sought within that room. Without a room the answer is `revoked: false`.
  return { revoked: room !== undefined && revokeProgramRoomActionGrant(workspaceId, room.id, grantId) };
}
