import { sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonRecord, time } from './columns.ts';

/** Keys that a stream has met before: items that runs have handled, and what they have sent. */
export const seenItems = sqliteTable(
  'seen_items',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    stream: text('stream').notNull(),
    keyHash: text('key_hash').notNull(),
    firstSeenAt: time('first_seen_at').notNull(),
    lastSeenAt: time('last_seen_at').notNull(),
    payload: jsonRecord('payload'),
  },
  (table) => [uniqueIndex('uniq_seen_items_key').on(table.workspaceId, table.stream, table.keyHash)],
);
