import type { AgentTask } from '#main/contracts/agents.ts';
import { programRooms, type ProgramRoomRequestKind } from '#main/contracts/rooms.ts';
import { PROGRAM_ROOM_SETUP_TOOLS, roomRunAllowsTool } from '#main/tools/index.ts';
import type { TurnHooks } from '../turn/hooks.ts';

const KINDS: readonly ProgramRoomRequestKind[] = [
  'finite_preparation',
  'conversation',
  'source_review',
  'setup',
  'workflow',
];

/** Tools that end work which only rooms have. */
const ROOMS_ONLY: ReadonlySet<string> = new Set([
  ...PROGRAM_ROOM_SETUP_TOOLS,
  'finish_card_action',
  'leave_card_unchanged',
]);

/** Whether a turn may use a tool, as far as rooms have a say. */
export function roomToolFilter(task: AgentTask): (toolName: string) => boolean {
  const { workspaceId, roomScope, roomRequestKind, runInputs = {} } = task;
  if (!roomScope) return (name) => !ROOMS_ONLY.has(name);
  const { programId } = roomScope;
  const access = programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  const modules = programRooms.programModuleTools(workspaceId, programId);
  const cardBound = Boolean(runInputs.roomTarget);
  const kind = KINDS.find((known) => known === roomRequestKind) ?? 'finite_preparation';
  return (name) => {
    if (name === 'leave_card_unchanged' && !cardBound) return false;
    if (name === 'finish_card_action' && !runInputs.roomCardAction) return false;
    return roomRunAllowsTool(access, { workspaceId, programId, kind, cardBound }, name, modules);
  };
}

/** Keeps the agents of a room to the tools and accounts of that room. */
export const roomToolsGuard: TurnHooks = {
  name: 'room tools',
  offerTools({ task }, tools) {
    const isAllowed = roomToolFilter(task);
    return tools.filter(({ name }) => isAllowed(name));
  },
};
