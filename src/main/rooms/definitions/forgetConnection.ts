import { inArray } from 'drizzle-orm';
import { feedItems, getDb, roomCardActionSets } from '#main/db/index.ts';
import { registeredProgramModules } from './programModules.ts';

/** Within the transaction that removes the connection: what the programs copied from it goes, with its cards. */
export function forgetConnectionInRooms(connectionId: string): void {
  const db = getDb();
  const cardIds = registeredProgramModules().flatMap(
    (module) => module.forgetConnection?.(db, { connectionId }).cardIds ?? [],
  );
  // One statement takes only so many values.
  for (let start = 0; start < cardIds.length; start += 500) {
    const some = cardIds.slice(start, start + 500);
    db.delete(roomCardActionSets).where(inArray(roomCardActionSets.cardId, some)).run();
    db.delete(feedItems).where(inArray(feedItems.id, some)).run();
  }
}
