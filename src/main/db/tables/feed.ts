import { sql } from 'drizzle-orm';
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonList, jsonRecord, time } from './columns.ts';

type Json = Record<string, unknown>;

/** The cards of the Home feed: briefings that a run wrote, and records, which have a `recordType`. */
export const feedItems = sqliteTable(
  'feed_items',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id'),
    playbookId: text('playbook_id'),
    itemKey: text('item_key').notNull(),
    topic: text('topic').notNull(),
    category: text('category'),
    headline: text('headline').notNull(),
    teaser: text('teaser').notNull(),
    lede: text('lede'),
    narrative: jsonList('narrative'),
    highlights: jsonList('highlights'),
    recommendation: text('recommendation'),
    keyFacts: jsonList<Json>('key_facts'),
    sources: jsonList('sources'),
    actions: jsonList<Json>('actions'),
    kind: text('kind').$type<'brief' | 'insight'>().notNull().default('brief'),
    severity: text('severity').$type<'info' | 'warning' | 'critical'>(),
    /** 0 to 100. */
    importance: integer('importance').notNull().default(50),
    rankScore: real('rank_score'),
    rankedAt: time('ranked_at'),
    state: text('state').$type<'active' | 'dismissed' | 'archived'>().notNull().default('active'),
    feedback: text('feedback').$type<'more' | 'less'>(),
    whyReason: text('why_reason'),
    recordScope: text('record_scope'),
    previews: jsonList<Json>('previews'),
    /** The one message or thread that the card may answer. Never taken from what a model wrote. */
    sourceRef: jsonRecord('source_ref'),
    recordType: text('record_type'),
    payload: jsonRecord('payload'),
    /** The record's identity across runs. */
    dedupKey: text('dedup_key'),
    openedAt: time('opened_at'),
    actedAt: time('acted_at'),
    dismissedAt: time('dismissed_at'),
    createdAt: time('created_at').notNull(),
    expiresAt: time('expires_at'),
  },
  (table) => [
    uniqueIndex('idx_feed_items_dedupe').on(table.runId, table.itemKey),
    // A room's reviews are listed every few seconds, and their payloads run to megabytes.
    index('idx_feed_items_reviews')
      .on(
        table.workspaceId,
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.programId' END`,
        table.createdAt,
        table.expiresAt,
      )
      .where(sql`record_type = 'program_work_session'`),
    // Room cards whose reply or import was under way, looked for at every start.
    index('idx_feed_items_sending')
      .on(table.workspaceId)
      .where(sql`CASE WHEN json_valid(payload) THEN payload ->> '$.status' END = 'sending'`),
    index('idx_feed_items_ws_state').on(table.workspaceId, table.state),
    // Home's order.
    index('idx_feed_items_ranked').on(
      table.workspaceId,
      table.state,
      sql`(CASE WHEN rank_score IS NULL THEN importance ELSE rank_score END) DESC`,
      sql`created_at DESC`,
      table.recordType,
      table.playbookId,
    ),
    // What the owner reads and skips, from which the ranking learns.
    index('idx_feed_items_habits').on(
      table.workspaceId,
      table.createdAt,
      table.topic,
      table.feedback,
      table.openedAt,
      table.dismissedAt,
      table.state,
    ),
    // The cards in a room's conversation.
    index('idx_feed_items_cards')
      .on(
        table.workspaceId,
        table.recordType,
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.sessionId' END`,
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.status' END`,
        table.createdAt,
        table.id,
      )
      .where(sql`record_type IS NOT NULL`),
    index('idx_feed_items_run').on(table.runId),
    uniqueIndex('idx_feed_items_entity_dedupe')
      .on(table.workspaceId, table.recordType, table.dedupKey)
      .where(sql`record_type IS NOT NULL`),
  ],
);

/** How the ranking judged what waits for the owner, by the key of its card on Home. */
export const homeCardVerdicts = sqliteTable(
  'home_card_verdicts',
  {
    workspaceId: text('workspace_id').notNull(),
    cardKey: text('card_key').notNull(),
    tier: text('tier').$type<'needs_you' | 'worth_knowing' | 'context'>().notNull(),
    rankedAt: time('ranked_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.workspaceId, table.cardKey] })],
);

/** What the owner decided on cards, for the measures of the decision stack. */
export const feedDecisions = sqliteTable(
  'feed_decisions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id'),
    stepId: text('step_id'),
    cardType: text('card_type').notNull(),
    actionTaken: text('action_taken').notNull(),
    contextSnapshot: text('context_snapshot'),
    createdAt: time('created_at').notNull(),
    origin: text('origin'),
    cardId: text('card_id'),
    cardKind: text('card_kind'),
    /** Since the record was made, not since the card was shown. */
    ageAtDecisionMs: integer('age_at_decision_ms'),
    recommendedActionId: text('recommended_action_id'),
  },
  (table) => [
    index('idx_feed_decisions_workspace').on(table.workspaceId),
    index('idx_feed_decisions_created').on(table.createdAt),
    index('idx_feed_decisions_origin').on(table.createdAt, table.origin),
  ],
);
