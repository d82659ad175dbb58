/*
 * Gathers the functions of the graph's modules into one object through which callers reach them.
 * It holds no state and adds no logic: each field is the imported function itself, so records and
 * rules live in the modules and the database.
 */
import * as claims from './claims.ts';
import { writeEdge } from './mentionEdges.ts';
import * as entities from './entities.ts';
import { mergeEntities } from './mergeEntities.ts';
import { persistConsolidatedBatch, persistExtractionResult } from './persistExtraction.ts';
import * as projections from './projections.ts';
import * as sources from './sources.ts';

/**
 * Creates, merges, reinforces, supersedes and archives the records of the graph. Every operation is
 * synchronous, and inside a caller's transaction it is part of that. Readers read the tables directly.
 */
export class KnowledgeCore {
  /**
   * None of these fields depends on `this`, so they can be passed on detached, as in
   * `ids.map(knowledgeCore.getClaim)`.
   */
  readonly captureSource = sources.captureSource;
  readonly getSource = sources.getSource;
  readonly eraseSource = sources.eraseSource;
  readonly linkEvidence = sources.linkEvidence;
  readonly listClaimsFromMessage = sources.listClaimsFromMessage;

  readonly upsertEntity = entities.upsertEntity;
  readonly getEntity = entities.getEntity;
  readonly affirmEntity = entities.affirmEntity;
  readonly mergeEntities = mergeEntities;
  readonly writeEdge = writeEdge;

  readonly writeClaim = claims.writeClaim;
  readonly findActiveDuplicate = claims.findActiveDuplicate;
  readonly getClaim = claims.getClaim;
  readonly listClaimsForEntity = claims.listClaimsForEntity;
  readonly archiveClaim = claims.archiveClaim;
  readonly supersedeClaim = claims.supersedeClaim;
  readonly bumpClaimConfidence = claims.bumpClaimConfidence;

  readonly writeProjection = projections.writeProjection;
  readonly getProjection = projections.getProjection;
  readonly findProjection = projections.findProjection;
  readonly markProjectionStale = projections.markProjectionStale;
  readonly editProjection = projections.editProjection;

  /**
   * Both call the entity, claim and edge writers directly and not through the fields above, so
   * replacing a field on an instance does not change what they do.
   */
  readonly persistExtractionResult = persistExtractionResult;
  readonly persistConsolidatedBatch = persistConsolidatedBatch;
}

export const knowledgeCore = new KnowledgeCore();
