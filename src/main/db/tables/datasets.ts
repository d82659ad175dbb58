import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { ColumnDef, DatasetProfile, DatasetScopeKind, DatasetStatus } from '#shared/schemas/dataset.ts';
import { jsonList, jsonRecord, jsonValue, time } from './columns.ts';

/** What is known of a dataset. Its rows stand in a file of their own, its sidecar. */
export const datasets = sqliteTable(
  'datasets',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    scopeKind: text('scope_kind').$type<DatasetScopeKind>().notNull(),
    /** The run's or the chat's id; null for the workspace. */
    scopeId: text('scope_id'),
    storagePath: text('storage_path').notNull(),
    schemaJson: jsonList<ColumnDef>('schema_json'),
    profileJson: jsonValue<DatasetProfile>('profile_json'),
    profileHash: text('profile_hash').notNull().default(''),
    rowCount: integer('row_count').notNull().default(0),
    byteSize: integer('byte_size').notNull().default(0),
    /** The row of a deleted dataset stays, and its sidecar is gone. */
    status: text('status').$type<DatasetStatus>().notNull().default('active'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    promotedAt: time('promoted_at'),
  },
  (table) => [index('idx_datasets_workspace').on(table.workspaceId, table.updatedAt)],
);

/** What was done with a dataset. */
export const datasetLineage = sqliteTable(
  'dataset_lineage',
  {
    id: text('id').primaryKey(),
    datasetId: text('dataset_id')
      .notNull()
      .references(() => datasets.id, { onDelete: 'cascade' }),
    op: text('op').$type<'import' | 'query' | 'validate' | 'promote' | 'export'>().notNull(),
    sourceKind: text('source_kind'),
    sourceRef: text('source_ref'),
    runId: text('run_id'),
    createdAt: time('created_at').notNull(),
    detailsJson: jsonRecord('details_json'),
  },
  (table) => [index('idx_dataset_lineage_dataset').on(table.datasetId, table.createdAt)],
);
