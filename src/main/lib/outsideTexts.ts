import { and, eq, inArray } from 'drizzle-orm';
import { getDb, outsideTexts, timestamp } from '#main/db/index.ts';

/** A document, memory, rule or the like, by the type under which agents read it. */
export interface TextHolder {
  type: string;
  id: string;
}

/** Notes that it may hold what a stranger wrote. The mark goes when the owner has written or approved all of it. */
export function markOutsideText(workspaceId: string, { type, id }: TextHolder): void {
  getDb()
    .insert(outsideTexts)
    .values({ entityType: type, entityId: id, workspaceId, createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
}

export function unmarkOutsideText({ type, id }: TextHolder): void {
  getDb()
    .delete(outsideTexts)
    .where(and(eq(outsideTexts.entityType, type), eq(outsideTexts.entityId, id)))
    .run();
}

/** Whether one of them may hold what a stranger wrote. */
export function holdOutsideText(holders: readonly TextHolder[]): boolean {
  if (holders.length === 0) return false;
  const types = Map.groupBy(holders, ({ type }) => type);
  return [...types].some(
    ([type, ofType]) =>
      getDb()
        .select({ id: outsideTexts.entityId })
        .from(outsideTexts)
        .where(
          and(
            eq(outsideTexts.entityType, type),
            inArray(
              outsideTexts.entityId,
              ofType.map(({ id }) => id),
            ),
          ),
        )
        .limit(1)
        .get() !== undefined,
  );
}
