/*
 * Declares three tables of the knowledge graph: source texts, the entities they speak of and the
 * claims made about those entities. A claim reaches its entities through foreign keys, while the
 * link from a claim or an entity back to a source is kept outside these tables, in
 * `knowledgeEvidence`. The unique index on workspace and hash refuses a second copy of a text in
 * one workspace, even under another `kind`. The `$type` unions bind only TypeScript; SQLite itself
 * accepts any text in those columns.
 */
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { ContextAuthority } from '#shared/knowledge/index.ts';
import { time } from './columns.ts';

// `metadata`, `aliases`, `scope` and `temporalValidity` hold JSON that their writers and readers handle
// as text.

/** Texts as they stood when knowledge was taken from them. Never changed, but emptied when forgotten. */
export const knowledgeSources = sqliteTable(
  'knowledge_sources',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    kind: text('kind')
      .$type<
        | 'chat_exchange'
        | 'run_summary'
        | 'run_step'
        | 'mcp_trace'
        | 'artifact_span'
        | 'context_file'
        | 'manual'
        | 'correction'
      >()
      .notNull(),
    refTable: text('ref_table'),
    refId: text('ref_id'),
    content: text('content').notNull(),
    metadata: text('metadata'),
    contentHash: text('content_hash').notNull(),
    capturedAt: time('captured_at').notNull(),
  },
  (table) => [
    index('idx_ks_workspace').on(table.workspaceId),
    index('idx_ks_ref').on(table.refTable, table.refId),
    uniqueIndex('uniq_ks_hash').on(table.workspaceId, table.contentHash),
  ],
);

/**
 * The name index is not unique, so the database accepts two entities with the same name in one
 * workspace; merging them is up to the writer. A bare insert starts as `active` with confidence
 * 0.8 and one mention. The default of `aliases` is the text `[]`, not an array, because the column
 * is plain text. Deleting an entity does not delete its claims.
 */
export const knowledgeEntities = sqliteTable(
  'knowledge_entities',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    type: text('type')
      .$type<
        | 'person'
        | 'project'
        | 'tool'
        | 'decision'
        | 'concept'
        | 'organization'
        | 'preference_subject'
        | 'topic'
        | 'other'
        | 'product'
        | 'capability'
        | 'certification'
        | 'bid_policy'
      >()
      .notNull(),
    canonicalName: text('canonical_name').notNull(),
    aliases: text('aliases').notNull().default('[]'),
    summary: text('summary'),
    confidence: real('confidence').notNull().default(0.8),
    status: text('status')
      .$type<'active' | 'stale' | 'deprecated' | 'superseded' | 'candidate'>()
      .notNull()
      .default('active'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    lastSeenAt: time('last_seen_at').notNull(),
    mentionCount: integer('mention_count').notNull().default(1),
    lastRetrievedAt: time('last_retrieved_at'),
    /** When the owner vouched for it. */
    affirmedAt: time('affirmed_at'),
    authority: text('authority').$type<ContextAuthority>(),
    authorityAt: time('authority_at'),
  },
  (table) => [
    index('idx_ke_workspace').on(table.workspaceId),
    index('idx_ke_type').on(table.workspaceId, table.type),
    index('idx_ke_name').on(table.workspaceId, table.canonicalName),
  ],
);

/**
 * When an entity is deleted, its claims stay and lose only the id; `statement` is required, so the
 * wording survives without subject or object. The indexes on both ids also let SQLite find those
 * claims without a full scan. `supersededBy` has no foreign key, so it may name a claim that is
 * gone. Nothing here demands that either `objectEntityId` or `objectValue` is set, so readers must
 * expect both to be null.
 */
export const knowledgeClaims = sqliteTable(
  'knowledge_claims',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    subjectEntityId: text('subject_entity_id').references(() => knowledgeEntities.id, {
      onDelete: 'set null',
    }),
    predicate: text('predicate').notNull(),
    objectEntityId: text('object_entity_id').references(() => knowledgeEntities.id, { onDelete: 'set null' }),
    objectValue: text('object_value'),
    statement: text('statement').notNull(),
    scope: text('scope'),
    confidence: real('confidence').notNull().default(0.8),
    status: text('status')
      .$type<'active' | 'superseded' | 'disputed' | 'archived' | 'candidate'>()
      .notNull()
      .default('active'),
    supersededBy: text('superseded_by'),
    temporalValidity: text('temporal_validity'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    lastReinforcedAt: time('last_reinforced_at').notNull(),
    authority: text('authority').$type<ContextAuthority>(),
  },
  (table) => [
    index('idx_kc_workspace').on(table.workspaceId),
    index('idx_kc_subject').on(table.subjectEntityId),
    index('idx_kc_object').on(table.objectEntityId),
    index('idx_kc_predicate').on(table.workspaceId, table.predicate),
    index('idx_kc_status').on(table.workspaceId, table.status),
  ],
);
