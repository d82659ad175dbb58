import { index, integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { HookAction } from '#shared/schemas/hookAction.ts';
import { flag, jsonRecord, time } from './columns.ts';

/** What starts work: a schedule, an event, a webhook call. */
export const hooks = sqliteTable(
  'hooks',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    type: text('type')
      .$type<'manual' | 'schedule' | 'event' | 'chat' | 'post-execution' | 'webhook'>()
      .notNull(),
    /** Ciphertext, as the keychain made it: never the secret itself. */
    webhookSecret: text('webhook_secret'),
    triggerEvent: text('trigger_event'),
    /** A copy from the action, for lookups. */
    playbookId: text('playbook_id'),
    active: flag('active').notNull().default(true),
    config: jsonRecord('config').notNull().default({}),
    action: jsonRecord<HookAction>('action'),
    lastTriggeredAt: time('last_triggered_at'),
    createdAt: time('created_at').notNull(),
    source: text('source')
      .$type<'manual' | 'playbook_trigger' | 'program_room_responsibility' | 'program_room_background'>()
      .notNull()
      .default('manual'),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
    /** When the run that the hook started last came to its end. */
    lastTickAt: time('last_tick_at'),
    lastTickOutcome: text('last_tick_outcome').$type<'new_items' | 'no_change' | 'failed'>(),
    lastTickRunId: text('last_tick_run_id'),
    consecutiveNoChangeCount: integer('consecutive_no_change_count').notNull().default(0),
    consecutiveDependencyFailureCount: integer('consecutive_dependency_failure_count').notNull().default(0),
    dependencyBlockerReason: text('dependency_blocker_reason'),
  },
  (table) => [
    index('idx_hooks_workspace').on(table.workspaceId),
    index('idx_hooks_active').on(table.active),
    index('idx_hooks_type').on(table.type),
  ],
);

/** What has happened and should have started work, which could not begin yet. */
export const waitingEvents = sqliteTable(
  'waiting_events',
  {
    hookId: text('hook_id')
      .notNull()
      .references(() => hooks.id, { onDelete: 'cascade' }),
    /** What it is about: events that ask for the same work wait as one. */
    subject: text('subject').notNull(),
    event: jsonRecord('event').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.hookId, table.subject] })],
);
