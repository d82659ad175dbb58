import { index, integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, jsonRecord, time } from './columns.ts';
import { connections } from './connections.ts';

const connectionId = () =>
  text('connection_id')
    .notNull()
    .references(() => connections.id, { onDelete: 'cascade' });

/** The tools that searches find. A full-text index stands beside it. */
export const mcpToolIndex = sqliteTable(
  'mcp_tool_index',
  {
    /** `<connection id>:<the server's own name>` */
    id: text('id').primaryKey(),
    connectionId: connectionId(),
    name: text('name').notNull(),
    description: text('description').notNull(),
  },
  (table) => [index('idx_mcp_tool_index_connection').on(table.connectionId)],
);

/** What a tool's description says of its output. */
export const mcpToolInferredSchema = sqliteTable(
  'mcp_tool_inferred_schema',
  {
    connectionId: connectionId(),
    /** The server's own name. */
    toolName: text('tool_name').notNull(),
    confidence: text('confidence').$type<'inferred' | 'unknown'>().notNull(),
    inferredSchema: jsonRecord<{
      fields: { name: string; type?: string }[];
      descriptionHash: string;
    }>('inferred_schema'),
    source: text('source').$type<'examples' | 'return_hint' | 'description' | 'none'>().notNull(),
    extractedAt: time('extracted_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.connectionId, table.toolName] })],
);

/** The shape that a tool's outputs had of late. */
export const mcpToolObservedShape = sqliteTable(
  'mcp_tool_observed_shape',
  {
    workspaceId: text('workspace_id').notNull(),
    connectionId: connectionId(),
    /** The server's own name. */
    toolName: text('tool_name').notNull(),
    descriptionHash: text('description_hash').notNull(),
    lastKeysJson: jsonList('last_keys_json').notNull(),
    /** How many outputs in a row had these keys. */
    consecutiveCount: integer('consecutive_count').notNull(),
    lastSeenAt: time('last_seen_at').notNull(),
    promotedToInferred: flag('promoted_to_inferred').notNull().default(false),
  },
  (table) => [
    primaryKey({ columns: [table.workspaceId, table.connectionId, table.toolName, table.descriptionHash] }),
  ],
);
