import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, isUnconverted, jsonList, jsonRecord, time } from './columns.ts';

/** A folder on the owner's disk whose files are kept as knowledge documents. */
export const knowledgeVaults = sqliteTable(
  'knowledge_vaults',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    rootPath: text('root_path').notNull(),
    syncMode: text('sync_mode').$type<'manual' | 'watch'>().notNull().default('manual'),
    lastScannedAt: time('last_scanned_at'),
    syncStatus: text('sync_status').$type<'idle' | 'syncing' | 'error'>().notNull().default('idle'),
    syncError: text('sync_error'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_kv_workspace').on(table.workspaceId),
    uniqueIndex('uniq_kv_workspace_path').on(table.workspaceId, table.rootPath),
  ],
);

export const knowledgeDocs = sqliteTable(
  'knowledge_docs',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    title: text('title').notNull(),
    content: text('content').notNull().default(''),
    folder: text('folder').notNull().default('General'),
    /** False exactly when `activationMode` is `never`. */
    active: flag('active').notNull().default(true),
    activationMode: text('activation_mode')
      .$type<'always' | 'when_relevant' | 'never'>()
      .notNull()
      .default('when_relevant'),
    /** Ids of agents. */
    appliesTo: jsonList('applies_to').notNull().default([]),
    sortOrder: integer('sort_order').notNull().default(0),
    sourceUrl: text('source_url'),
    syncSchedule: text('sync_schedule').$type<'manual' | 'daily' | 'weekly'>().notNull().default('manual'),
    lastSyncedAt: time('last_synced_at'),
    syncStatus: text('sync_status').$type<'idle' | 'syncing' | 'error'>().notNull().default('idle'),
    domain: text('domain'),
    templateId: text('template_id'),
    usageCount: integer('usage_count').notNull().default(0),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    contentFormat: text('content_format').default('markdown'),
    /** The text that `content` was made from. */
    contentOriginal: text('content_original'),
    contentMigrationWarnings: text('content_migration_warnings'),
    contentMigrationError: text('content_migration_error'),
    ingestQuality: text('ingest_quality').$type<'good' | 'fair' | 'poor'>(),
    ingestQualityReasons: text('ingest_quality_reasons'),
    ingestStrategy: text('ingest_strategy').$type<'turndown' | 'jina'>(),
    sourceVaultId: text('source_vault_id').references(() => knowledgeVaults.id, { onDelete: 'set null' }),
    /** Within the vault, with forward slashes. */
    sourcePath: text('source_path'),
    fileHash: text('file_hash'),
    fileMtime: text('file_mtime'),
  },
  (table) => [
    index('idx_knowledge_docs_ws').on(table.workspaceId),
    index('idx_knowledge_docs_activation').on(table.activationMode),
    index('idx_knowledge_docs_folder').on(table.folder),
    index('idx_knowledge_docs_domain').on(table.domain),
    index('idx_knowledge_docs_vault').on(table.sourceVaultId),
    index('idx_knowledge_docs_source').on(table.workspaceId, table.sourcePath, table.sourceVaultId),
    // Answers the coverage report without a walk through the contents.
    index('idx_knowledge_docs_coverage').on(
      table.workspaceId,
      table.createdAt,
      table.id,
      table.updatedAt,
      table.domain,
      table.usageCount,
      table.title,
    ),
    index('idx_knowledge_docs_unconverted').on(table.id).where(isUnconverted('content_format')),
  ],
);

export const memoryItems = sqliteTable(
  'memory_items',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    type: text('type').$type<'episodic' | 'long_term' | 'preference' | 'pattern'>().notNull(),
    content: text('content').notNull(),
    source: text('source').notNull(),
    confidence: real('confidence').notNull().default(1),
    usageCount: integer('usage_count').notNull().default(0),
    enabled: flag('enabled').notNull().default(true),
    /** Also the time of the last refresh: the oldest rows are evicted first. */
    createdAt: time('created_at').notNull(),
    runId: text('run_id'),
    sessionId: text('session_id'),
    category: text('category'),
    title: text('title'),
    /** JSON that its writers and readers handle as text. */
    tags: text('tags'),
    sourceMessageId: text('source_message_id'),
    contentFormat: text('content_format').default('markdown'),
    contentOriginal: text('content_original'),
    contentMigrationWarnings: text('content_migration_warnings'),
    contentMigrationError: text('content_migration_error'),
    /** Fingerprints of the entries of topic documents that were distilled from it. */
    distilledInto: jsonList('distilled_into'),
    /** It comes from work on the private route, and no other model may read it. */
    private: flag('private').notNull().default(false),
    /** The last day on which it is true, as "YYYY-MM-DD". Without one it holds until the owner says otherwise. */
    holdsUntil: text('holds_until'),
    /** It says what must not happen, so whoever writes for the owner is told, whatever the text is about. */
    forbids: flag('forbids').notNull().default(false),
  },
  (table) => [
    index('idx_memory_workspace').on(table.workspaceId),
    index('idx_memory_type').on(table.type),
    index('idx_memory_category').on(table.category),
    index('idx_memory_source_message').on(table.sourceMessageId),
    // Left-overs of older versions, looked for at every start.
    index('idx_memory_shadow')
      .on(table.id, table.source)
      .where(sql`source LIKE 'knowledge:%'`),
    index('idx_memory_unconverted')
      .on(table.id, table.contentFormat, table.source)
      .where(isUnconverted('content_format')),
  ],
);

/** One row for each workspace, whose id is the workspace's. */
export const userProfile = sqliteTable(
  'user_profile',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    role: text('role'),
    company: text('company'),
    priorities: jsonList('priorities').notNull().default([]),
    profileText: text('profile_text'),
    connectedSources: jsonRecord<Record<string, boolean>>('connected_sources').notNull().default({}),
    knowledgeDocId: text('knowledge_doc_id'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [index('idx_user_profile_ws').on(table.workspaceId)],
);
