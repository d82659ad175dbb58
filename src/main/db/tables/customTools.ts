import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { jsonRecord, time } from './columns.ts';

/** Small computations that the owner or an agent wrote, offered to agents as tools. */
export const customTools = sqliteTable(
  'custom_tools',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    /** The JSON Schema of the arguments. */
    inputSchema: jsonRecord('input_schema').notNull().default({}),
    /** The body of a function that gets `args`. */
    code: text('code').notNull().default(''),
    status: text('status').$type<'active' | 'disabled'>().notNull().default('active'),
    /** Successful runs. */
    usageCount: integer('usage_count').notNull().default(0),
    /** Failures in a row. */
    failureCount: integer('failure_count').notNull().default(0),
    lastUsed: time('last_used'),
    lastError: text('last_error'),
    createdAt: time('created_at').notNull(),
    lastModified: time('last_modified').notNull(),
  },
  (table) => [index('idx_custom_tools_workspace').on(table.workspaceId, table.status)],
);
