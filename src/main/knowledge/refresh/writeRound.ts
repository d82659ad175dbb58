/** Writes what was drawn from a few materials, each in place of what its earlier version gave. */
import { and, eq, ne, sql } from 'drizzle-orm';
import {
  getDb,
  knowledgeClaims,
  knowledgeEntities,
  knowledgeEvidence,
  knowledgeSources,
} from '#main/db/index.ts';
import { consolidateBatch, referenceOf, type ConsolidatedBatch } from '../extraction/consolidateBatch.ts';
import type { ExtractionResult } from '../extraction/extractionResult.ts';
import { findEntityByKeys } from '../graph/entityKeyIndex.ts';
import { entityNameSet } from '../graph/entityNames.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { CAPTURED_BY_BUILD, noted } from '../graph/sources.ts';
import { MAX_ENTITIES_PER_SOURCE } from './limits.ts';
import type { Material } from './materials.ts';
import { withdrawSources } from './withdrawal.ts';

export interface Extracted {
  material: Material;
  sourceId: string;
  result: ExtractionResult;
}

/** The sources that were captured for a material. */
export const sourcesOf = ({ refTable, refId }: Material, exceptId = ''): string[] =>
  getDb()
    .select({ id: knowledgeSources.id })
    .from(knowledgeSources)
    .where(
      and(
        eq(knowledgeSources.refTable, refTable),
        eq(knowledgeSources.refId, refId),
        ne(knowledgeSources.id, exceptId),
        eq(noted('capturedBy'), CAPTURED_BY_BUILD),
      ),
    )
    .all()
    .map(({ id }) => id);

/** From now on the source counts as the graph's reading of this version. */
export function markTakenIn(sourceId: string, { version }: Material): void {
  getDb()
    .update(knowledgeSources)
    .set({ metadata: sql`json_set(${knowledgeSources.metadata}, '$.version', ${version})` })
    .where(eq(knowledgeSources.id, sourceId))
    .run();
}

/** All or nothing, with the marks that keep the materials from being counted again. */
export const writeRound = (workspaceId: string, round: readonly Extracted[]) =>
  getDb().transaction(() => {
    const results = round.map(({ result }) => result);
    const batch = consolidateBatch(results, { topK: MAX_ENTITIES_PER_SOURCE * round.length });
    const claims = withoutRestatedClaims(workspaceId, round, batch);
    const sourceIds = new Map(round.map(({ sourceId }, sourceIndex) => [sourceIndex, sourceId]));
    const written = knowledgeCore.persistConsolidatedBatch(workspaceId, { ...batch, claims }, sourceIds);
    const named = countMentions(workspaceId, batch, written.entityIdByKey, sourceIds);
    for (const { material, sourceId } of round) {
      withdrawSources(workspaceId, sourcesOf(material, sourceId), named);
      markTakenIn(sourceId, material);
    }
    return { entityIds: named, claimsWritten: written.claimsWritten, dropped: batch.droppedEntityCount };
  });

const claimsOf = (sourceId: string) =>
  getDb()
    .select({ claim: knowledgeClaims, strength: knowledgeEvidence.strength })
    .from(knowledgeEvidence)
    .innerJoin(knowledgeClaims, eq(knowledgeClaims.id, knowledgeEvidence.targetId))
    .where(eq(knowledgeEvidence.sourceId, sourceId))
    .all();

function shapeOf(
  subject: string | null,
  predicate: string,
  object: string | null,
  value: string | null,
  statement: string,
) {
  return JSON.stringify([
    subject,
    predicate,
    object,
    value,
    (subject ?? object ?? value) === null && statement,
  ]);
}

/**
 * A claim that the earlier version made too only changes its evidence. Written again it would be reinforced by
 * every save, and would return although the owner has corrected it.
 */
function withoutRestatedClaims(workspaceId: string, round: readonly Extracted[], batch: ConsolidatedBatch) {
  const storedIds = new Map<string, string>();
  for (const { key, canonicalName, aliases, type, contributingTempIds } of batch.entities) {
    const id = findEntityByKeys(workspaceId, entityNameSet(canonicalName, aliases), type === 'tool') ?? key;
    for (const { sourceIndex, tempId } of contributingTempIds)
      storedIds.set(referenceOf(sourceIndex, tempId), id);
  }
  return round.flatMap(({ material, sourceId }, sourceIndex) => {
    const idOf = (tempId?: string) => (tempId && storedIds.get(referenceOf(sourceIndex, tempId))) || null;
    const made = new Map(
      batch.claims
        .filter((claim) => claim.sourceIndex === sourceIndex)
        .map((claim) => [
          shapeOf(
            idOf(claim.subjectTempId),
            claim.predicate,
            idOf(claim.objectTempId),
            claim.objectValue ?? null,
            claim.statement,
          ),
          claim,
        ]),
    );
    const earlier = sourcesOf(material, sourceId).filter((id) => knowledgeCore.getSource(id)?.content);
    for (const { claim, strength } of earlier.flatMap(claimsOf)) {
      const { id: targetId, subjectEntityId, predicate, objectEntityId, objectValue, statement } = claim;
      const isRestated = made.delete(
        shapeOf(subjectEntityId, predicate, objectEntityId, objectValue, statement),
      );
      // A chat only grows: nothing that was said in it has been unsaid.
      if (isRestated || material.refTable === 'chat_sessions') {
        knowledgeCore.linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId, strength });
      }
    }
    return [...made.values()];
  });
}

/** One mention for each source that names an entity, with the evidence by which it can be taken back. */
function countMentions(
  workspaceId: string,
  batch: ConsolidatedBatch,
  entityIdByKey: ReadonlyMap<string, string>,
  sourceIds: ReadonlyMap<number, string>,
): Set<string> {
  const named = new Set<string>();
  for (const [targetId, upserted] of Map.groupBy(batch.entities, ({ key }) => entityIdByKey.get(key))) {
    if (!targetId) continue;
    const mentions = upserted.flatMap(({ contributingTempIds }) => contributingTempIds);
    const naming = new Set(mentions.flatMap(({ sourceIndex }) => sourceIds.get(sourceIndex) ?? []));
    for (const sourceId of naming)
      knowledgeCore.linkEvidence({ workspaceId, targetType: 'entity', targetId, sourceId });
    getDb()
      .update(knowledgeEntities)
      // Every upsert has counted one.
      .set({ mentionCount: sql`${knowledgeEntities.mentionCount} + ${naming.size - upserted.length}` })
      .where(eq(knowledgeEntities.id, targetId))
      .run();
    named.add(targetId);
  }
  return named;
}
