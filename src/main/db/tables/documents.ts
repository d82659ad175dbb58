import { sql } from 'drizzle-orm';
import { blob, index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { ArtifactType, DocumentLifecycle } from '#shared/schemas/artifact.ts';
import { isUnconverted, jsonList, jsonRecord, time } from './columns.ts';

type Json = Record<string, unknown>;

/** The workspace's documents and files, and the folders that hold them. */
export const artifacts = sqliteTable(
  'artifacts',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    type: text('type').$type<ArtifactType>().notNull(),
    content: text('content').notNull().default(''),
    contentFormat: text('content_format').default('markdown'),
    tags: jsonList('tags').notNull().default([]),
    /** The path of the folder that holds it; null or empty at the root. */
    folder: text('folder'),
    citations: jsonList<Json>('citations'),
    createdAt: time('created_at').notNull(),
    lastModified: time('last_modified').notNull(),
    /** Null until the first change of the content. */
    contentModifiedAt: time('content_modified_at'),
    /** What the owner has typed and not saved. */
    draftContent: text('draft_content'),
    draftContentFormat: text('draft_content_format'),
    draftContentOriginal: text('draft_content_original'),
    draftSavedAt: time('draft_saved_at'),
    fileFormat: text('file_format').$type<'pdf' | 'docx' | 'xlsx' | 'pptx' | 'html'>(),
    filePath: text('file_path'),
    fileSize: integer('file_size'),
    originalName: text('original_name'),
    docxMode: text('docx_mode').$type<'markdown' | 'file' | 'tiptap'>(),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
    convertedFromArtifactId: text('converted_from_artifact_id'),
    lifecycle: text('lifecycle').$type<DocumentLifecycle>(),
    spec: jsonRecord('spec'),
    outline: jsonRecord('outline'),
    /** Null: never verified; empty: verified without a finding. */
    warnings: jsonList<Json>('warnings'),
    tailorProvenance: jsonRecord('tailor_provenance'),
    contentOriginal: text('content_original'),
    contentMigrationWarnings: text('content_migration_warnings'),
    contentMigrationError: text('content_migration_error'),
  },
  (table) => [
    index('idx_artifacts_workspace').on(table.workspaceId, table.folder),
    // All that a list shows. Any column behind `content` is otherwise reached only through the whole text.
    index('idx_artifacts_list').on(
      table.workspaceId,
      table.lastModified,
      table.contentModifiedAt,
      table.id,
      table.name,
      table.type,
      table.tags,
      table.folder,
      table.lifecycle,
      table.warnings,
      table.createdAt,
      table.createdBySessionId,
      table.createdByRunId,
      table.fileFormat,
      table.filePath,
      table.fileSize,
      table.originalName,
      table.docxMode,
      sql`length(content)`,
      sql`(draft_content is not null)`,
    ),
    index('idx_artifacts_session').on(table.createdBySessionId),
    index('idx_artifacts_run').on(table.createdByRunId),
    index('idx_artifacts_unconverted')
      .on(table.id, table.type, table.fileFormat, table.docxMode)
      .where(isUnconverted('content_format')),
  ],
);

export const artifactAttachments = sqliteTable(
  'artifact_attachments',
  {
    id: text('id').primaryKey(),
    artifactId: text('artifact_id').notNull(),
    key: text('key').notNull(),
    mimeType: text('mime_type').notNull(),
    bytes: blob('bytes', { mode: 'buffer' }).notNull(),
    byteSize: integer('byte_size').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_artifact_attachments_lookup').on(table.artifactId, table.key),
    index('idx_artifact_attachments_artifact').on(table.artifactId),
  ],
);

/** The playbooks that a document offers as apps. */
export const artifactAppBindings = sqliteTable(
  'artifact_app_bindings',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    artifactId: text('artifact_id').notNull(),
    playbookId: text('playbook_id').notNull(),
    label: text('label'),
    sortOrder: integer('sort_order').notNull().default(0),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_artifact_app_bindings_pair').on(table.artifactId, table.playbookId),
    index('idx_artifact_app_bindings_artifact').on(table.artifactId),
    index('idx_artifact_app_bindings_workspace').on(table.workspaceId),
  ],
);

/** Saved versions of documents, counted from 1 for each, and how workflows read before the owner changed them. */
export const entityVersions = sqliteTable(
  'entity_versions',
  {
    id: text('id').primaryKey(),
    entityType: text('entity_type').notNull(),
    entityId: text('entity_id').notNull(),
    version: integer('version').notNull(),
    /** JSON that its writers and readers handle as text. */
    snapshot: text('snapshot').notNull(),
    changeSummary: text('change_summary'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [index('idx_entity_versions_entity').on(table.entityId, table.version)],
);
