import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/**
 * Documents, memories, rules, workflows and the like that may hold what a stranger wrote: they were read in from
 * outside, or an agent wrote them after it had read such a text. Whoever is shown one of them has read outside text too.
 */
export const outsideTexts = sqliteTable(
  'outside_texts',
  {
    entityType: text('entity_type').notNull(),
    entityId: text('entity_id').notNull(),
    workspaceId: text('workspace_id').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.entityId, table.entityType] })],
);
