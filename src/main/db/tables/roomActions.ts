import { index, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { time } from './columns.ts';

/** What an agent of a room wants to do on an outside account. */
const action = () => ({
  toolName: text('tool_name').notNull(),
  /** The connection's id; empty for a built-in tool. */
  connectionKey: text('connection_key').notNull().default(''),
  sideEffect: text('side_effect').$type<SideEffectType>().notNull(),
});

/** The owner's decisions on single actions. */
export const programRoomActionDecisions = sqliteTable(
  'program_room_action_decisions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    roomId: text('room_id').notNull(),
    requestId: text('request_id').notNull(),
    ...action(),
    payloadRevision: text('payload_revision').notNull(),
    decision: text('decision').$type<'approved' | 'rejected'>().notNull(),
    approvalMode: text('approval_mode').$type<'one_time' | 'standing'>().notNull(),
    decidedByKind: text('decided_by_kind').notNull(),
    decidedByAccountId: text('decided_by_account_id'),
    decidedAt: time('decided_at').notNull(),
    /** When a one-time approval was spent. */
    consumedAt: time('consumed_at'),
  },
  (table) => [
    index('idx_room_action_decisions_request').on(table.requestId, table.payloadRevision),
    index('idx_room_action_decisions_room').on(table.roomId),
  ],
);

/** Tools that a room may use on a connection without asking again. */
export const programRoomActionGrants = sqliteTable(
  'program_room_action_grants',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    roomId: text('room_id').notNull(),
    ...action(),
    status: text('status').$type<'active' | 'revoked'>().notNull().default('active'),
    grantedByKind: text('granted_by_kind').notNull(),
    grantedByAccountId: text('granted_by_account_id'),
    grantedAt: time('granted_at').notNull(),
    revokedAt: time('revoked_at'),
  },
  (table) => [
    uniqueIndex('uniq_room_action_grants_action').on(
      table.roomId,
      table.toolName,
      table.connectionKey,
      table.sideEffect,
    ),
  ],
);
