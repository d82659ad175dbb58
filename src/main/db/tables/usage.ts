import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** One row for each model call. Rows outlive the run and the chat that they name. */
export const llmUsage = sqliteTable(
  'llm_usage',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    model: text('model').notNull(),
    /** Without what was read from or written to the prompt cache. */
    inputTokens: integer('input_tokens').notNull(),
    outputTokens: integer('output_tokens').notNull(),
    cacheCreationTokens: integer('cache_creation_tokens'),
    cacheReadTokens: integer('cache_read_tokens'),
    /** In US dollars. */
    cost: real('cost').notNull(),
    createdAt: time('created_at').notNull(),
    runId: text('run_id'),
    sessionId: text('session_id'),
    stepId: text('step_id'),
    usageType: text('usage_type'),
    agentId: text('agent_id'),
    roomId: text('room_id'),
  },
  (table) => [
    index('idx_llm_usage_room')
      .on(table.roomId, table.createdAt, table.runId, table.usageType, table.cost)
      .where(sql`room_id IS NOT NULL`),
    // With the cost, so that the sums before every auxiliary call read no rows.
    index('idx_llm_usage_workspace_cost').on(table.workspaceId, table.createdAt, table.cost),
    index('idx_llm_usage_created_cost').on(table.createdAt, table.cost),
    index('idx_llm_usage_run').on(table.runId),
    index('idx_llm_usage_session').on(table.sessionId),
    // For the runs and the chats with the newest calls.
    index('idx_llm_usage_newest_runs')
      .on(table.workspaceId, table.createdAt, table.runId)
      .where(sql`run_id IS NOT NULL`),
    index('idx_llm_usage_newest_sessions')
      .on(table.workspaceId, table.createdAt, table.sessionId)
      .where(sql`session_id IS NOT NULL AND run_id IS NULL`),
  ],
);
