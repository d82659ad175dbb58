/*
 * Empties and removes one program's room in three steps: a reset, one transaction for the rows and
 * settings, and a reload of the stored programs. A failure inside the transaction undoes that
 * whole step and skips the reload.
 */
import { and, eq } from 'drizzle-orm';
import { roomRecords } from '#main/contracts/roomRemoval.ts';
import { isProvided } from '#main/contracts/service.ts';
import { chatSessions, deleteSetting, getDb, playbooks, programRoomActionGrants } from '#main/db/index.ts';
import { deleteEmailChannel, releaseProgramClaims } from '#main/email/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { roomExtrasKey } from './roomExtras.ts';

/** Removes the room of a program and everything in it. The program's playbooks stay in the workspace. */
export function purgeProgramRoom(workspaceId: string, programId: string): void {
  roomRecords.resetProgramRoom(workspaceId, programId, { cancelActive: true });
  // Read before deleteRecords, which may take this row away, while the grants, the evidence and
  // the chat below are found by its ids. It is undefined when the room is already gone; those
  // steps are then skipped and the rest runs harmlessly again.
  const room = roomRecords.roomInstanceRow(workspaceId, programId);
  getDb().transaction(
    (db) => {
      db.update(playbooks)
        .set({ programId: null })
        .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.programId, programId)))
        .run();
      if (room) db.delete(programRoomActionGrants).where(eq(programRoomActionGrants.roomId, room.id)).run();
      deleteEmailChannel(workspaceId, programId);
      releaseProgramClaims(workspaceId, programId);
      roomRecords.deleteRecords(workspaceId, programId);
      if (room) runWorkbench.deleteEvidence([room.sessionId]);
      if (room) db.delete(chatSessions).where(eq(chatSessions.id, room.sessionId)).run();
      deleteSetting(workspaceId, roomExtrasKey(programId));
      deleteSetting(workspaceId, roomRecords.resetAtKey(programId));
    },
    { behavior: 'immediate' },
  );
  // After the commit, so that it sees the rows as they stay.
  roomRecords.hydrateStoredPrograms(workspaceId);
}

/** Each in a transaction of its own. */
export function purgeEveryRoom(workspaceId: string): void {
  // A workspace has no rooms while nothing makes them.
  if (!isProvided(roomRecords)) return;
  // An error ends the loop; rooms purged before it stay purged.
  for (const programId of roomRecords.listProgramIds(workspaceId)) purgeProgramRoom(workspaceId, programId);
}
