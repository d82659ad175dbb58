/*
 * Holds a room's background work when a run is stopped, by updating the stored policy and its hook
 * in one transaction.
 */
import { eq } from 'drizzle-orm';
import { getDb, hooks, programRoomInstances as rooms } from '#main/db/index.ts';
import type { RunRow } from '#main/engine/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';

const HOLD_REASON = 'You stopped room work. When you are ready, choose "Resume checks" under Schedule.';

/** Where a room's card does not offer it, stopping a run also holds the room's background work. */
export function pauseRoomBackgroundOnStop({ workspaceId, roomId }: RunRow): void {
  if (!roomId || getProgramFlag(workspaceId, 'programs.backgroundStatusCard')) return;
  const db = getDb();
  const isRoom = eq(rooms.id, roomId);
  const policy = db.select({ stored: rooms.backgroundJson }).from(rooms).where(isRoom).get()?.stored;
  // Leaves an earlier hold reason in place when the work is already off.
  if (!policy?.enabled) return;
  db.transaction(() => {
    // The stored JSON is copied without going through the schema, so its other keys survive; for
    // the same reason hookId is checked before use.
    const backgroundJson = { ...policy, enabled: false, holdReason: HOLD_REASON };
    db.update(rooms).set({ backgroundJson }).where(isRoom).run();
    if (typeof policy.hookId === 'string')
      db.update(hooks).set({ active: false }).where(eq(hooks.id, policy.hookId)).run();
  });
}
