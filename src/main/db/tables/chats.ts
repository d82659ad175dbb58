import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

export const chatSessions = sqliteTable(
  'chat_sessions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    title: text('title').notNull().default('New Chat'),
    /** Null: the built-in assistant. */
    agentId: text('agent_id'),
    /** The messages of an incognito chat are never stored. */
    incognito: flag('incognito').notNull().default(false),
    /** The run that the chat was started from. */
    sourceRunId: text('source_run_id'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_chat_sessions_workspace').on(table.workspaceId, table.updatedAt),
    index('idx_chat_sessions_agent').on(table.agentId),
  ],
);

/**
 * Answers that are being written, as they would end if Tavrin ended now. Only those stand here that change something: of
 * a crash no other record is left of what had been done.
 */
export const unfinishedAnswers = sqliteTable('unfinished_answers', {
  /** Of the message that the answer becomes. */
  id: text('id').primaryKey(),
  sessionId: text('session_id')
    .notNull()
    .references(() => chatSessions.id, { onDelete: 'cascade' }),
  model: text('model'),
  executionTrace: jsonList<Record<string, unknown>>('execution_trace').notNull(),
  /** Messages that were sent into its turn, which had not read them. */
  unreadIds: jsonList('unread_ids').notNull(),
  private: flag('private').notNull(),
  createdAt: time('created_at').notNull(),
});

export const chatMessages = sqliteTable(
  'chat_messages',
  {
    id: text('id').primaryKey(),
    sessionId: text('session_id')
      .notNull()
      .references(() => chatSessions.id, { onDelete: 'cascade' }),
    role: text('role').$type<'user' | 'assistant' | 'system'>().notNull(),
    content: text('content').notNull().default(''),
    model: text('model'),
    mode: text('mode').$type<'chat' | 'action'>(),
    /** The events of the turn that wrote the message. */
    executionTrace: jsonList<Record<string, unknown>>('execution_trace'),
    tokenUsage: jsonRecord<{ input: number; output: number }>('token_usage'),
    createdAt: time('created_at').notNull(),
    /** The room request that a message of a room answers. */
    roomSource: jsonRecord<{
      requestId: string;
      runId: string | null;
      correlationId: string;
      stepId?: string | null;
    }>('room_source'),
    /** Of an answer that is not whole. */
    ending: jsonRecord<AnswerEnding>('ending'),
    /** Of an answer: since when nothing may be remembered of the exchange that it ends. */
    forgottenAt: time('forgotten_at'),
    /** Whether the private route wrote it, or was asked to answer it. Null where nobody chose or noted that. */
    private: flag('private'),
    /** Of a message in which a passage was pasted: what its writer has typed. Null where that is all of it. */
    typed: text('typed'),
  },
  (table) => [
    index('idx_chat_messages_session').on(table.sessionId, table.createdAt),
    // Entries of one session stand in the order of their rows, which no clock can change.
    index('idx_chat_messages_order').on(table.sessionId),
  ],
);
