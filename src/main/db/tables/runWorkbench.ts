import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonRecord, time } from './columns.ts';

/** A run, a chat, or the shared scope of the rehearsals of one playbook. */
const scope = () => ({
  workspaceId: text('workspace_id').notNull(),
  scopeId: text('scope_id').notNull(),
  scopeKind: text('scope_kind').$type<'run' | 'session'>().notNull(),
});

/** The texts that agents have read from outside, whole. */
export const runWorkbenchEvidence = sqliteTable(
  'run_workbench_evidence',
  {
    id: text('id').primaryKey(),
    ...scope(),
    sourceTool: text('source_tool').notNull(),
    /** As the tool gave it. */
    url: text('url'),
    urlNormalized: text('url_normalized'),
    title: text('title'),
    content: text('content').notNull(),
    contentHash: text('content_hash').notNull(),
    sourceDocId: text('source_doc_id'),
    fetchedAt: time('fetched_at').notNull(),
    publishedAt: time('published_at'),
    bytes: integer('bytes').notNull(),
  },
  (table) => [
    index('idx_run_workbench_evidence_scope').on(table.scopeId, table.contentHash),
    index('idx_run_workbench_evidence_workspace').on(table.workspaceId, table.fetchedAt),
    index('idx_run_workbench_evidence_age').on(table.scopeKind, table.fetchedAt),
  ],
);

/** The records that a run or a chat gathers before anything is written from them. */
export const stagedRecords = sqliteTable(
  'staged_records',
  {
    id: text('id').primaryKey(),
    ...scope(),
    collection: text('collection').notNull(),
    keyHash: text('key_hash').notNull(),
    keyOriginal: text('key_original').notNull(),
    fields: jsonRecord('fields').notNull(),
    status: text('status').$type<'staged' | 'finalized'>().notNull().default('staged'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_staged_records_key').on(
      table.scopeId,
      table.collection,
      table.keyHash,
      table.workspaceId,
    ),
    index('idx_staged_records_workspace').on(table.workspaceId, table.collection, table.updatedAt),
    index('idx_staged_records_age').on(table.scopeKind, table.updatedAt),
  ],
);
