/*
 * Declares the table of analytics events, each stored with a flag that tells whether it has been
 * synced.
 */
import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { flag, jsonRecord, time } from './columns.ts';

/**
 * Events start unsynced; the index on synced and createdAt can find those still waiting, in order
 * of time, without a sort.
 */
export const analyticsEvents = sqliteTable(
  'analytics_events',
  {
    id: text('id').primaryKey(),
    eventType: text('event_type').notNull(),
    eventName: text('event_name').notNull(),
    properties: jsonRecord('properties'),
    /** One for each start of the application, not a chat. */
    sessionId: text('session_id').notNull(),
    createdAt: time('created_at').notNull(),
    synced: flag('synced').notNull().default(false),
  },
  (table) => [
    index('idx_analytics_events_created').on(table.createdAt),
    index('idx_analytics_events_synced').on(table.synced, table.createdAt),
  ],
);
