import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** Work that should go on by itself, and cannot for now. A hold belongs to its cause and ends with it. */
export const heldWork = sqliteTable(
  'held_work',
  {
    /** What kind of work it is, and its id there. */
    kind: text('kind').notNull(),
    workId: text('work_id').notNull(),
    workspaceId: text('workspace_id').notNull(),
    cause: text('cause').notNull(),
    /** Which connection, room or vendor; empty where the cause needs no name. */
    causeId: text('cause_id').notNull(),
    /** For the owner, in plain words. */
    reason: text('reason').notNull(),
    since: time('since').notNull(),
  },
  (table) => [primaryKey({ columns: [table.kind, table.workId] })],
);
