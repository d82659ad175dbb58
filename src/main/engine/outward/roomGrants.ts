/*
 * Lists and revokes the standing grants of a room. Revoking marks the row instead of deleting it,
 * and the list shows only rows that are still active.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, programRoomActionGrants as grants, timestamp } from '#main/db/index.ts';
import { roomAuthority } from '#main/rooms/directory/index.ts';

type ActionGrant = typeof grants.$inferSelect;

/** What the room may do without asking. */
export function listProgramRoomActionGrants(workspaceId: string, roomId: string): ActionGrant[] {
  if (!roomAuthority.hasRoom(workspaceId, roomId)) throw new Error('Room not found in this workspace');
  return getDb()
    .select()
    .from(grants)
    .where(and(eq(grants.workspaceId, workspaceId), eq(grants.roomId, roomId), eq(grants.status, 'active')))
    .all();
}

export function revokeProgramRoomActionGrant(workspaceId: string, roomId: string, grantId: string): boolean {
  // The workspace and room must match as well as the id, so a grant cannot be revoked through
  // another room. Requiring `active` keeps the first `revokedAt` and makes a repeated call return
  // false.
  const { changes } = getDb()
    .update(grants)
    .set({ status: 'revoked', revokedAt: timestamp() })
    .where(
      and(
        eq(grants.id, grantId),
        eq(grants.workspaceId, workspaceId),
        eq(grants.roomId, roomId),
        eq(grants.status, 'active'),
      ),
    )
    .run();
  return changes === 1;
}
