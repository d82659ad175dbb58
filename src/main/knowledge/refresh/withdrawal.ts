/** Takes out of the graph what stood only on a document that has changed, is switched off or is gone. */
import { and, eq, inArray, sql } from 'drizzle-orm';
import {
  getDb,
  knowledgeEdges,
  knowledgeEntities,
  knowledgeEvidence,
  knowledgeSources,
} from '#main/db/index.ts';
import { computeCoOccurrenceEdges } from '../extraction/consolidateBatch.ts';
import { isEstablished, updateEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { isInLivingClaim, isUnbacked, retireEntity, unlink } from '../graph/retiring.ts';
import { CAPTURED_BY_BUILD, noted } from '../graph/sources.ts';
import { CO_OCCURS, MAX_COOCCURRENCE_PER_ENTITY, MIN_COOCCURRENCE_WEIGHT } from './limits.ts';

/**
 * Does nothing for a null entity id, as with a claim that has no subject entity, or for an entity
 * that has no page.
 */
function flagPage(workspaceId: string, entityId: string | null): void {
  const page = entityId && knowledgeCore.findProjection(workspaceId, 'entity', entityId);
  if (page) knowledgeCore.markProjectionStale(page.id);
}

/** `restated`: the entities that a newer version of the same material names as well. */
export function withdrawSources(
  workspaceId: string,
  sourceIds: readonly string[],
  restated: ReadonlySet<string> = new Set(),
): void {
  // The deleted evidence rows are kept in hand, since they alone tell the loops below which claims
  // and entities these sources supported.
  const evidence = sourceIds.flatMap((sourceId) => {
    knowledgeCore.eraseSource(sourceId);
    return getDb()
      .delete(knowledgeEvidence)
      .where(eq(knowledgeEvidence.sourceId, sourceId))
      .returning()
      .all();
  });
  // An id comes once for each deleted row, so an entity named by two of the withdrawn sources
  // loses two mentions.
  const targets = (type: 'claim' | 'entity') =>
    evidence.flatMap(({ targetType, targetId }) => (targetType === type ? targetId : []));

  // Claims go before entities, so that `isInLivingClaim` is asked only after the claims that fall
  // here have been archived.
  for (const claimId of targets('claim')) {
    // A missing claim is skipped too: its `authority` is then undefined, which is not null.
    const claim = knowledgeCore.getClaim(claimId);
    // A company fact stands on the owner's word.
    if (claim?.authority !== null || !['active', 'disputed'].includes(claim.status) || !isUnbacked(claimId))
      continue;
    knowledgeCore.archiveClaim(claimId);
    unlink(claim);
    flagPage(workspaceId, claim.subjectEntityId);
  }
  for (const entityId of targets('entity')) {
    const entity = knowledgeCore.getEntity(entityId);
    if (!entity) continue;
    // The stored count never falls below 1, so the test for retiring uses the count as it was
    // read: from 2 it becomes 1 and the entity stays, while a count read as 1 means that its last
    // mention is going.
    updateEntity(entityId, { mentionCount: Math.max(1, entity.mentionCount - 1) });
    // `countMentions` has already added the newer version's mention, so the old one must still be
    // subtracted: 3 became 4 and is 3 again. Page and summary are left alone.
    if (restated.has(entityId)) continue;
    flagPage(workspaceId, entityId);
    if (entity.mentionCount <= 1 && !isEstablished(entity) && !isInLivingClaim(entityId))
      retireEntity(entity);
    // It may be in the words of what is gone.
    else if (entity.authority === null) updateEntity(entityId, { summary: null });
  }
}

/** Needs no model. Deleting a chat forgets nothing, so chats stay. */
export function withdrawLostDocuments(workspaceId: string): void {
  const { id, refTable, content } = knowledgeSources;
  // An id is sought in both tables, whichever `refTable` says. A document that is switched off
  // counts as lost, an artifact only when its row is gone.
  const lost = getDb()
    .select({ id })
    .from(knowledgeSources)
    .where(
      and(
        eq(knowledgeSources.workspaceId, workspaceId),
        inArray(refTable, ['knowledge_docs', 'artifacts']),
        sql`octet_length(${content}) > 0`,
        sql`NOT EXISTS (SELECT 1 FROM knowledge_docs AS doc WHERE doc.id = ref_id AND doc.active)`,
        sql`NOT EXISTS (SELECT 1 FROM artifacts AS doc WHERE doc.id = ref_id)`,
        eq(noted('capturedBy'), CAPTURED_BY_BUILD),
      ),
    )
    .all();
  if (lost.length === 0) return;
  getDb().transaction(() => {
    withdrawSources(
      workspaceId,
      lost.map((source) => source.id),
    );
    redrawCoOccurrences(workspaceId);
  });
}

/** Counted afresh over all that was ever taken in: two documents link their names though read weeks apart. */
export function redrawCoOccurrences(workspaceId: string): void {
  const { targetId, targetType, sourceId } = knowledgeEvidence;
  const mentions = getDb()
    .select({ entityId: targetId, sourceId })
    .from(knowledgeEvidence)
    .innerJoin(
      knowledgeEntities,
      and(eq(knowledgeEntities.id, targetId), eq(knowledgeEntities.status, 'active')),
    )
    .where(and(eq(knowledgeEvidence.workspaceId, workspaceId), eq(targetType, 'entity')))
    .all();
  // The sources are numbered afresh on each call, merely to tell which entities share one. The
  // entity's own id serves as key and as temporary id.
  const mentioned = [...Map.groupBy(mentions, (mention) => mention.sourceId).values()].flatMap(
    (ofSource, sourceIndex) =>
      ofSource.map(({ entityId }) => ({
        key: entityId,
        contributingTempIds: [{ sourceIndex, tempId: entityId }],
      })),
  );
  const limits = { maxPerEntity: MAX_COOCCURRENCE_PER_ENTITY, minWeight: MIN_COOCCURRENCE_WEIGHT };
  // The weight is part of the key, so a pair whose weight went from 2 to 3 matches no stored edge:
  // the old one is deleted and a new one written.
  const wanted = new Map(
    computeCoOccurrenceEdges(mentioned, limits).map((pair) => [
      `${pair.fromKey} ${pair.toKey} ${pair.weight}`,
      pair,
    ]),
  );
  const drawn = and(eq(knowledgeEdges.workspaceId, workspaceId), eq(knowledgeEdges.relation, CO_OCCURS));
  getDb().transaction((db) => {
    for (const { id, fromEntityId, toEntityId, weight } of db
      .select()
      .from(knowledgeEdges)
      .where(drawn)
      .all()) {
      // A match also leaves `wanted`, so a second stored edge with the same ends and weight is
      // deleted, and what remains after the loop is just what has yet to be written.
      const isRight = wanted.delete(`${fromEntityId} ${toEntityId} ${weight}`);
      if (!isRight) db.delete(knowledgeEdges).where(eq(knowledgeEdges.id, id)).run();
    }
    for (const { fromKey, toKey, weight } of wanted.values()) {
      knowledgeCore.writeEdge({
        workspaceId,
        fromEntityId: fromKey,
        toEntityId: toKey,
        relation: CO_OCCURS,
        weight,
      });
    }
  });
}
