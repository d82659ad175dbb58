/*
 * Decides whether an agent speaks in a room under a persona of the room's program. The flag, the
 * program, the agent's membership and the persona are checked in turn, and the first that is
 * lacking gives null, as does an error on the way.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomPrograms, type Persona, type ProgramFaces } from '#main/contracts/roomTurns.ts';

const log = createLogger('context-builder');

export interface RoomFace {
  program: ProgramFaces;
  persona: Persona;
}

/** As whom the agent speaks in the room that the task belongs to; null when it speaks as itself. */
export function roomFaceForTask(
  { workspaceId, roomScope, sessionId }: AgentTask,
  agent: { id: string; name: string } | null,
): RoomFace | null {
  if (!agent) return null;
  try {
    if (!getProgramFlag(workspaceId, 'programs.oneTeammate')) return null;
    // A room scope decides alone: when its program is not found, the session is not tried.
    const program = roomScope
      ? roomPrograms.localProgramDefinition(workspaceId, roomScope.programId)
      : sessionId && roomPrograms.programForRoomSession(workspaceId, sessionId);
    if (!program || !roomPrograms.programRoomIncludesAgent(workspaceId, program.id, agent.id)) return null;
    const persona = roomPrograms.personaForAgent(agent, program, workspaceId);
    return persona ? { program, persona } : null;
  } catch (err) {
    log.debug({ err, workspaceId }, 'No room face was found (non-fatal)');
    return null;
  }
}
