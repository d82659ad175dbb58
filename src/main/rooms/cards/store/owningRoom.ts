/*
 * Ties a tool call to the room that its session and agent belong to, and returns that room's
 * stored state with a session that is certain to be there.
 */
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { programRoomIncludesAgent } from '../../definitions/roomAgents.ts';
import { programForRoomSession, resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { readStoredRoom } from '../../workspace/readStoredRoom.ts';

/** The room of a tool call that one of its agents makes. */
export function owningRoom({ workspaceId, task }: Pick<ToolExecutionContext, 'workspaceId' | 'task'>) {
  const program = task.sessionId ? programForRoomSession(workspaceId, task.sessionId) : undefined;
  if (!program) throw new Error('This tool requires a program room');
  const programId = program.id;
  // A session can lead to a program whose room has no identity, as when the agent of an adopted
  // older chat is gone.
  if (
    !resolveProgramRoom(workspaceId, programId)?.identity ||
    !programRoomIncludesAgent(workspaceId, programId, task.agentId)
  ) {
    throw new Error('This tool requires an active agent who belongs to this program room');
  }
  const { session, ...room } = readStoredRoom(workspaceId, programId);
  // The stored room may hold no session, or another one than the chat that led to the program.
  if (!session || session.id !== task.sessionId)
    throw new Error('Result must belong to the current room session');
  return { programId, ...room, session };
}
