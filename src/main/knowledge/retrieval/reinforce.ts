/*
 * Marks handed-out items as used: claims gain confidence, and projections and entities get a new
 * retrieval time. One transaction holds the three updates, so an error undoes them together; it is
 * logged and does not reach the caller. The ids returned by the first two updates feed the third,
 * so the order matters.
 */
import { inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeClaims, knowledgeEntities, knowledgeProjections } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('knowledge-retriever');

const REINFORCEMENT = 0.02;

/** What gets used stays: the nightly upkeep retires what nobody has asked for. */
export function reinforce(items: readonly { id: string; kind: string }[], now: string): void {
  // An id starts with its kind and one separator character, which are cut off to get the table's
  // key: for "claim" the first six characters go.
  const idsOfKind = (wanted: string) =>
    items.filter(({ kind }) => kind === wanted).map(({ id, kind }) => id.slice(kind.length + 1));
  try {
    const counts = getDb().transaction((db) => {
      const claims = db
        .update(knowledgeClaims)
        .set({
          confidence: sql`min(confidence + ${REINFORCEMENT}, 1)`,
          lastReinforcedAt: now,
          updatedAt: now,
        })
        .where(inArray(knowledgeClaims.id, idsOfKind('claim')))
        .returning({ entityId: knowledgeClaims.subjectEntityId })
        .all();
      const pages = db
        .update(knowledgeProjections)
        .set({ lastRetrievedAt: now })
        .where(inArray(knowledgeProjections.id, idsOfKind('projection')))
        .returning({ entityId: knowledgeProjections.key })
        .all();
      // Claims without a subject entity give null here and drop out.
      const touched = [...claims, ...pages].flatMap(({ entityId }) => entityId ?? []);
      db.update(knowledgeEntities)
        .set({ lastRetrievedAt: now, updatedAt: now })
        .where(inArray(knowledgeEntities.id, [...touched, ...idsOfKind('entity')]))
        .run();
      return { claims: claims.length, projections: pages.length };
    });
    log.debug(counts, 'knowledge-retriever: access reinforcement applied');
  } catch (err) {
    log.debug({ err }, 'knowledge-retriever: access reinforcement failed (non-fatal)');
  }
}
