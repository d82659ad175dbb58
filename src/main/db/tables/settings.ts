/*
 * Keeps settings as text, per workspace in one table and without a workspace in the other.
 */
import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** One row for each workspace and key, kept so by `upsertSetting`. */
export const workspaceSettings = sqliteTable(
  'workspace_settings',
  {
    workspaceId: text('workspace_id').notNull(),
    key: text('key').notNull(),
    value: text('value').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [index('idx_ws_settings_workspace').on(table.workspaceId)],
);

/**
 * Here the primary key itself allows one row per key, while the index of `workspaceSettings` isn't
 * unique.
 */
export const appSettings = sqliteTable('app_settings', {
  key: text('key').primaryKey(),
  value: text('value').notNull(),
  updatedAt: time('updated_at').notNull(),
});
