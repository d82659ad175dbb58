/*
 * Stores extracted entities, claims and edges in the graph, either from one source or from a
 * consolidated batch of many. Extraction refers to entities by temporary ids, so entities are
 * written first and a map from temporary to stored id is built up; claims and edges are then
 * resolved through it. Claims are linked to their source as evidence, and an event reports the
 * counts at the end. Errors are logged and not passed to the caller.
 */
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { referenceOf, type ConsolidatedBatch } from '../extraction/consolidateBatch.ts';
import type { ExtractedClaim, ExtractedEntity, ExtractionResult } from '../extraction/extractionResult.ts';
import { DEFAULT_CLAIM_CONFIDENCE, writeClaim } from './claims.ts';
import { writeEdge } from './mentionEdges.ts';
import { upsertEntity } from './entities.ts';
import { linkEvidence } from './sources.ts';

const log = createLogger('knowledge-core');

export interface PersistedBatch {
  /**
   * Counts writes that succeeded, not new rows: two entities that fold into the same stored one
   * count as two.
   */
  entitiesWritten: number;
  claimsWritten: number;
  edgesWritten: number;
  /** The stored id of each consolidated entity, by its key. */
  entityIdByKey: Map<string, string>;
}

type Resolve = (tempId: string | undefined) => string | undefined;

const writeEntity = (workspaceId: string, entity: Omit<ExtractedEntity, 'tempId'>): string => {
  const { type, canonicalName, aliases, summary } = entity;
  return upsertEntity({ workspaceId, type, canonicalName, aliases, summary, extracted: true });
};

/**
 * A reference that does not resolve is passed on as undefined, so whether such a claim should be
 * written at all is for the caller to decide.
 */
function writeExtractedClaim(workspaceId: string, claim: ExtractedClaim, resolve: Resolve): string {
  const { predicate, objectValue, statement, confidence, scope } = claim;
  return writeClaim({
    workspaceId,
    subjectEntityId: resolve(claim.subjectTempId),
    predicate,
    objectEntityId: resolve(claim.objectTempId),
    objectValue,
    statement,
    confidence,
    scope,
  });
}

/**
 * The strength is the confidence of this one extraction, not that of the stored claim, which may
 * have risen through reinforcement.
 */
function backClaim(workspaceId: string, targetId: string, sourceId: string, claim: ExtractedClaim): void {
  const strength = claim.confidence ?? DEFAULT_CLAIM_CONFIDENCE;
  linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId, strength });
}

function announce(workspaceId: string, entityCount: number, claimCount: number): void {
  eventBus.emit({
    type: 'knowledge.extracted',
    workspaceId,
    sourceKind: 'extraction',
    entityCount,
    claimCount,
  });
}

/** Writes what was drawn from one source. Never fails; what was written before an error stays. */
export function persistExtractionResult(
  workspaceId: string,
  sourceId: string,
  result: ExtractionResult,
): void {
  try {
    // Must be filled before the loops below, which find entities only through it.
    const ids = new Map<string | undefined, string>();
    for (const entity of result.entities) ids.set(entity.tempId, writeEntity(workspaceId, entity));
    for (const claim of result.claims) {
      // A claim whose subject is unknown is still written here, without the entity.
      // persistConsolidatedBatch skips such a claim.
      const claimId = writeExtractedClaim(workspaceId, claim, (tempId) => ids.get(tempId));
      backClaim(workspaceId, claimId, sourceId, claim);
    }
    for (const { fromTempId, toTempId, relation, weight } of result.edges) {
      const [fromEntityId, toEntityId] = [ids.get(fromTempId), ids.get(toTempId)];
      if (fromEntityId && toEntityId) {
        writeEdge({ workspaceId, fromEntityId, toEntityId, relation, weight });
      } else {
        log.warn(
          { fromTempId, toTempId },
          'knowledge-core: persistExtractionResult — unresolved edge tempId, skipping',
        );
      }
    }
    // Reached only when nothing above threw. The counts are those of the extraction result.
    announce(workspaceId, result.entities.length, result.claims.length);
  } catch (err) {
    log.warn({ err, sourceId, workspaceId }, 'knowledge-core: persistExtractionResult failed (non-fatal)');
  }
}

/** Writes what was drawn from many sources. Never fails; an item that cannot be written is passed over. */
export function persistConsolidatedBatch(
  workspaceId: string,
  batch: ConsolidatedBatch,
  sourceIdBySourceIndex: ReadonlyMap<number, string>,
): PersistedBatch {
  // Filled in as the work goes on, so the caller gets what was achieved even if a later step
  // fails.
  const written: PersistedBatch = {
    entitiesWritten: 0,
    claimsWritten: 0,
    edgesWritten: 0,
    entityIdByKey: new Map(),
  };
  const ids = new Map<string, string>();
  // Temporary ids are told apart by source: `e1` of source 0 and `e1` of source 3 may be different
  // entities, so the key joins index and id.
  const resolverOf =
    (sourceIndex: number): Resolve =>
    (tempId) =>
      tempId ? ids.get(referenceOf(sourceIndex, tempId)) : undefined;
  // Used at two levels. The inner calls confine an error to one item, and the outer one catches
  // what happens between items or in the announcement.
  const attempt = (message: string, details: object, write: () => void): void => {
    try {
      write();
    } catch (err) {
      log.warn({ err, workspaceId, ...details }, message);
    }
  };

  attempt('knowledge-core: persistConsolidatedBatch failed (non-fatal)', {}, () => {
    for (const { key, contributingTempIds, ...entity } of batch.entities) {
      attempt('knowledge-core: persistConsolidatedBatch — entity upsert failed', { key }, () => {
        // If this throws, none of the temporary ids are registered, so claims about the entity and
        // edges to it are skipped further down.
        const id = writeEntity(workspaceId, entity);
        // One consolidated entity may stand for several drawn ones, say `e1` of source 0 and `e4`
        // of source 2. Each must lead to the same stored id.
        for (const { sourceIndex, tempId } of contributingTempIds)
          ids.set(referenceOf(sourceIndex, tempId), id);
        written.entityIdByKey.set(key, id);
        written.entitiesWritten++;
      });
    }
    for (const claim of batch.claims) {
      const { sourceIndex, subjectTempId, predicate } = claim;
      const resolve = resolverOf(sourceIndex);
      // Only a subject that is named but unresolved stops the claim. One that names no subject is
      // written, and so is one whose object is unresolved.
      if (subjectTempId && !resolve(subjectTempId)) continue;
      attempt('knowledge-core: persistConsolidatedBatch — claim write failed', { predicate }, () => {
        const claimId = writeExtractedClaim(workspaceId, claim, resolve);
        written.claimsWritten++;
        // Without a stored source the claim stays, but has no evidence. It is counted before this
        // step, so a failure to link does not take it out of the count.
        const sourceId = sourceIdBySourceIndex.get(sourceIndex);
        if (sourceId) backClaim(workspaceId, claimId, sourceId, claim);
      });
    }
    for (const { sourceIndex, fromTempId, toTempId, relation, weight } of batch.edges) {
      const [fromEntityId, toEntityId] = [fromTempId, toTempId].map(resolverOf(sourceIndex));
      // Consolidation or matching may have folded both ends into one entity. writeEdge would
      // accept such an edge, so it is stopped here.
      if (!fromEntityId || !toEntityId || fromEntityId === toEntityId) continue;
      attempt('knowledge-core: persistConsolidatedBatch — edge write failed', { relation }, () => {
        writeEdge({ workspaceId, fromEntityId, toEntityId, relation, weight });
        written.edgesWritten++;
      });
    }
    // Reports what was written, which may be less than the batch held.
    announce(workspaceId, written.entitiesWritten, written.claimsWritten);
  });
  return written;
}
