/*
 * Declares the tables for connections, for the calls logged under them and for the events in their
 * history. A logged call references its connection and is deleted with it, while an audit row
 * holds the bare id without a foreign key and so stays. JSON columns convert on the way in and out
 * through the helpers of `columns.ts`, where damaged text reads as empty instead of failing the
 * query. The unions given to `$type` bind only the TypeScript code; SQLite itself takes any text
 * there.
 */
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { jsonList, jsonRecord, time } from './columns.ts';

/**
 * An insert must give `id`, `workspaceId`, `name`, `type`, `config` and `createdAt`; the rest
 * falls back to its default or to null. A default fills in only for a value left out, so columns
 * without `notNull`, such as `skill` or `trust`, can still hold an explicit null. `revoked` and
 * `dryRun` read as numbers, unlike a `flag` column, so a comparison with `true` never matches.
 */
export const connections = sqliteTable(
  'connections',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    type: text('type').notNull(),
    status: text('status')
      .$type<'connected' | 'disconnected' | 'error' | 'connecting' | 'needs_reauth'>()
      .notNull()
      .default('disconnected'),
    description: text('description').notNull().default(''),
    config: jsonRecord<ConnectionConfig>('config').notNull(),
    /** The category that agents filter on. */
    skill: text('skill').default('custom'),
    toolCount: integer('tool_count').notNull().default(0),
    disabledTools: jsonList('disabled_tools'),
    /** `*` stands for every tool; null: none. */
    autoApprovalTools: jsonList('auto_approval_tools'),
    lastUsed: time('last_used'),
    createdAt: time('created_at').notNull(),
    trust: text('trust').default('community'),
    publisher: text('publisher'),
    permissions: jsonRecord<Record<string, boolean>>('permissions'),
    provenance: jsonRecord('provenance'),
    categories: jsonList('categories'),
    icon: text('icon'),
    activationMode: text('activation_mode').default('when_relevant'),
    grantedPermissions: jsonRecord<Record<string, boolean>>('granted_permissions'),
    installedVersion: text('installed_version'),
    pinnedVersion: text('pinned_version'),
    lastVersionCheck: time('last_version_check'),
    /** 1 or 0, as is `dryRun`. */
    revoked: integer('revoked').default(0),
    dryRun: integer('dry_run').default(0),
    oauthScopes: jsonList('oauth_scopes'),
    lastErrorCode: text('last_error_code'),
    lastErrorMessage: text('last_error_message'),
    lastErrorAt: time('last_error_at'),
    approvedCommandHash: text('approved_command_hash'),
    auditStatus: text('audit_status'),
    auditResult: jsonRecord('audit_result'),
    packageDigest: text('package_digest'),
    latestVersion: text('latest_version'),
    latestDigest: text('latest_digest'),
    npmPackage: text('npm_package'),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
  },
  (table) => [
    index('idx_connections_workspace').on(table.workspaceId),
    index('idx_connections_status').on(table.status),
  ],
);

/**
 * The cascade takes effect only while SQLite enforces foreign keys on the database connection. The
 * index on `timestamp` alone serves searches by time across connections, since the other two start
 * with the connection's id.
 */
export const connectionLogs = sqliteTable(
  'connection_logs',
  {
    id: text('id').primaryKey(),
    connectionId: text('connection_id')
      .notNull()
      .references(() => connections.id, { onDelete: 'cascade' }),
    timestamp: time('timestamp').notNull(),
    method: text('method'),
    url: text('url'),
    statusCode: integer('status_code'),
    latencyMs: integer('latency_ms'),
    error: text('error'),
  },
  (table) => [
    index('idx_conn_logs_connection').on(table.connectionId),
    /** Answers what the owner sees of a connection's calls without reading the rows. */
    index('idx_conn_logs_calls').on(table.connectionId, table.timestamp, table.latencyMs, table.error),
    index('idx_conn_logs_timestamp').on(table.timestamp),
  ],
);

/** What happened to connections. The tamper-evident audit log has a database of its own. */
export const auditLog = sqliteTable(
  'audit_log',
  {
    id: text('id').primaryKey(),
    /** Outlives the connection. */
    connectionId: text('connection_id'),
    eventType: text('event_type').notNull(),
    actor: text('actor').notNull().default('user'),
    details: text('details'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_audit_log_connection').on(table.connectionId),
    index('idx_audit_log_created').on(table.createdAt),
  ],
);
