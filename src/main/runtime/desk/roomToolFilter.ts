import type { AgentTask } from '#main/contracts/agents.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { roomRunAllowsTool } from '#main/tools/index.ts';
import { EVERY_ROOM, toolFacts } from '#shared/tools/index.ts';

/** Whether a turn may use a tool, as far as rooms have a say: the agents of a room keep to its tools and accounts. */
export function roomToolFilter(task: AgentTask): (toolName: string) => boolean {
  const { workspaceId, roomScope, roomRequestKind, runInputs = {} } = task;
  if (!roomScope) return (name) => !toolFacts(name)?.roomPart && !toolFacts(name)?.isOfProgram;
  const { programId } = roomScope;
  const access = programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  const modules = programRooms.programModuleTools(workspaceId, programId);
  const cardBound = Boolean(runInputs.roomTarget);
  const kind = EVERY_ROOM.find((known) => known === roomRequestKind) ?? 'finite_preparation';
  return (name) => {
    const start = toolFacts(name)?.startedFrom;
    if (start && !(start === 'card' ? cardBound : runInputs.roomCardAction)) return false;
    return roomRunAllowsTool(access, { workspaceId, programId, kind, cardBound }, name, modules);
  };
}
