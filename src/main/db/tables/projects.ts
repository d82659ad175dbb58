import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** The workspaces. */
export const projects = sqliteTable('projects', {
  id: text('id').primaryKey(),
  name: text('name').notNull(),
  description: text('description'),
  emoji: text('emoji'),
  color: text('color'),
  createdAt: time('created_at').notNull(),
  updatedAt: time('updated_at').notNull(),
  archivedAt: time('archived_at'),
});
