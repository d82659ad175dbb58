import { index, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** Who owns a message of a mailbox: the room that took it in, or Tavrin, which sent it. */
export const programSourceClaims = sqliteTable(
  'program_source_claims',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    sourceKind: text('source_kind').$type<'gmail'>().notNull(),
    account: text('account').notNull(),
    /** Gmail's id, not the Message-ID header. */
    messageId: text('message_id').notNull(),
    threadId: text('thread_id'),
    ownerKind: text('owner_kind').$type<'program' | 'tavrin_outbound'>().notNull(),
    programId: text('program_id'),
    origin: text('origin').$type<'email_channel' | 'rfp_email_pilot' | 'room_reply'>().notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    // The account stands last, since some ask without one.
    uniqueIndex('uniq_source_claims_message').on(
      table.workspaceId,
      table.sourceKind,
      table.messageId,
      table.account,
    ),
    index('idx_source_claims_thread').on(table.workspaceId, table.sourceKind, table.threadId),
  ],
);
