import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { chatSessions } from './chats.ts';
import { jsonRecord, time } from './columns.ts';

/** The questions that turns of a chat have put to the owner. */
export const chatInputGates = sqliteTable(
  'chat_input_gates',
  {
    inputId: text('input_id').primaryKey(),
    sessionId: text('session_id')
      .notNull()
      .references(() => chatSessions.id, { onDelete: 'cascade' }),
    panelType: text('panel_type').notNull(),
    props: jsonRecord('props').notNull(),
    /** `expired`: nobody had answered when Tavrin closed. `cancelled`: the turn ended first. */
    status: text('status')
      .$type<'pending' | 'answered' | 'expired' | 'cancelled'>()
      .notNull()
      .default('pending'),
    answer: text('answer'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_chat_input_gates_session').on(table.sessionId, table.status),
    index('idx_chat_input_gates_status').on(table.status),
  ],
);
