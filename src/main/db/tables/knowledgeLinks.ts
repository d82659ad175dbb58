import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, jsonRecord, time } from './columns.ts';
import { memoryItems } from './knowledge.ts';

/** Directed: A to B and B to A are two edges. */
export const knowledgeEdges = sqliteTable(
  'knowledge_edges',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    fromEntityId: text('from_entity_id').notNull(),
    toEntityId: text('to_entity_id').notNull(),
    relation: text('relation').notNull(),
    /** From 0 to 1, except for `co_occurs`, where it counts the shared sources. */
    weight: real('weight').notNull().default(1),
    derivedFromClaimId: text('derived_from_claim_id'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_kedge').on(table.workspaceId, table.fromEntityId, table.toEntityId, table.relation),
    index('idx_kedge_to').on(table.workspaceId, table.toEntityId),
  ],
);

/** Which source backs a claim or an entity. The same source may do so several times. */
export const knowledgeEvidence = sqliteTable(
  'knowledge_evidence',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    targetType: text('target_type').$type<'claim' | 'entity'>().notNull(),
    targetId: text('target_id').notNull(),
    sourceId: text('source_id').notNull(),
    spanStart: integer('span_start'),
    spanEnd: integer('span_end'),
    strength: real('strength').notNull().default(1),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_kev_workspace').on(table.workspaceId),
    index('idx_kev_target').on(table.targetId, table.targetType),
    index('idx_kev_source').on(table.sourceId),
  ],
);

/** Pages made from the graph: an entity's wiki page, keyed by its id, or a topic, keyed by its category. */
export const knowledgeProjections = sqliteTable(
  'knowledge_projections',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    kind: text('kind').$type<'entity' | 'topic'>().notNull(),
    key: text('key').notNull(),
    title: text('title').notNull(),
    body: text('body').notNull(),
    sourceClaimIds: jsonList('source_claim_ids').notNull().default([]),
    generatedAt: time('generated_at').notNull(),
    /** What wrote the body; `user:edit` after an edit by hand. */
    generator: text('generator'),
    stale: flag('stale').notNull().default(false),
    lastRetrievedAt: time('last_retrieved_at'),
  },
  (table) => [uniqueIndex('uniq_kp_key').on(table.workspaceId, table.kind, table.key)],
);

/** What a model has already made of a text, so that it is not asked twice. */
export const knowledgeExtractionCache = sqliteTable(
  'knowledge_extraction_cache',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    contentHash: text('content_hash').notNull(),
    sourceKind: text('source_kind').notNull(),
    /** Its shape is the extractor's, which parses it when it reads it. */
    resultJson: text('result_json').notNull(),
    extractorVersion: text('extractor_version').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_kec_input').on(table.workspaceId, table.contentHash, table.extractorVersion)],
);

/** What a memory item became in the graph. */
export const knowledgeMemoryCompat = sqliteTable(
  'knowledge_memory_compat',
  {
    memoryItemId: text('memory_item_id')
      .primaryKey()
      .references(() => memoryItems.id, { onDelete: 'cascade' }),
    workspaceId: text('workspace_id').notNull(),
    targetType: text('target_type').$type<'source' | 'projection' | 'claim' | 'entity'>().notNull(),
    targetId: text('target_id').notNull(),
    direction: text('direction').$type<'memory_to_knowledge'>().notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [index('idx_kmc_target').on(table.workspaceId, table.targetType, table.targetId)],
);

/** To which programs a knowledge item applies. An item without a row applies to none. */
export const knowledgeApplicability = sqliteTable(
  'knowledge_applicability',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    targetType: text('target_type')
      .$type<'knowledge_doc' | 'memory_item' | 'knowledge_entity' | 'knowledge_claim'>()
      .notNull(),
    targetId: text('target_id').notNull(),
    originProgramId: text('origin_program_id'),
    /** `*`, or `program:` and a program's id. */
    scopeKey: text('scope_key').notNull(),
    usage: text('usage').$type<'instruction' | 'context'>().notNull(),
    sourceId: text('source_id'),
    sourceKey: text('source_key'),
    metadata: jsonRecord('metadata'),
    createdAt: time('created_at').notNull(),
    /** Grows with every write: it is the token of the optimistic check. */
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_ka_target').on(table.workspaceId, table.targetType, table.targetId),
    index('idx_ka_scope').on(table.workspaceId, table.scopeKey),
    index('idx_ka_origin').on(table.workspaceId, table.originProgramId),
  ],
);
