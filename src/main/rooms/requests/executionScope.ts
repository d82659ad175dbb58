/*
 * Tells for which room, program, session and requester a run acts. The answer is built from the
 * durable request that names the run, and a scope carried in from outside is only compared with
 * it.
 */
import { and, eq } from 'drizzle-orm';
import { chatSessions, getDb } from '#main/db/index.ts';
import { programRoomExecutionScopeSchema, type ProgramRoomExecutionScope } from '#shared/rooms/index.ts';
import { roomRowById } from '../definitions/roomBinding.ts';
import { findRequest, requesterOf, requestOfRun } from './requestRows.ts';

/** For whom the run acts, by its stored request alone; null for a run that no room asked for. */
export function resolveProgramRoomRequestScope(
  workspaceId: string,
  runId: string,
): ProgramRoomExecutionScope | null {
  const request = requestOfRun(workspaceId, runId);
  if (!request) return null;
  const room = roomRowById(workspaceId, request.roomId);
  if (!room) throw new Error('Room request has no room in this workspace');
  const session = getDb()
    .select()
    .from(chatSessions)
    .where(and(eq(chatSessions.id, room.sessionId), eq(chatSessions.workspaceId, workspaceId)))
    .get();
  // The room's chat must still exist in this workspace, must not be incognito and must belong to
  // the room's executor; otherwise the run gets an error instead of a scope.
  if (!session || session.incognito || session.agentId !== room.executorAgentId) {
    throw new Error('Room request session association changed');
  }
  const { id: roomId, programId, sessionId } = room;
  return { roomId, programId, requestId: request.id, sessionId, requester: requesterOf(request) };
}

/** Answers the stored scope, and fails unless the carried one agrees with it. */
export function validateProgramRoomExecutionScope(
  workspaceId: string,
  carried: unknown,
): ProgramRoomExecutionScope {
  const { roomId, programId, requestId, sessionId, requester } =
    programRoomExecutionScopeSchema.parse(carried);
  const request = findRequest(workspaceId, roomId, requestId);
  if (!request) throw new Error('Room execution scope is not backed by a durable request');
  const stored = resolveProgramRoomRequestScope(workspaceId, request.runId);
  // A null stored scope already fails the first comparison, so the later ones can read its fields.
  // Room and request ids need no comparison, as the request was looked up by them.
  if (
    stored?.programId !== programId ||
    stored.sessionId !== sessionId ||
    stored.requester.kind !== requester.kind ||
    stored.requester.accountId !== requester.accountId
  ) {
    throw new Error('Room execution scope does not match durable room authority');
  }
  // The stored scope is returned, not the carried one, so callers go on with what the database
  // says.
  return stored;
}
