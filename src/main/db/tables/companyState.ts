import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonList, time } from './columns.ts';

/** The ledger of what was established about the company. Only ever appended to. */
export const companyStateEvents = sqliteTable(
  'company_state_events',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    entityId: text('entity_id').notNull(),
    eventType: text('event_type')
      .$type<
        | 'created'
        | 'fact_changed'
        | 'promoted'
        | 'authority_changed'
        | 'deprecated'
        | 'suggestion_dismissed'
        | 'impact'
      >()
      .notNull(),
    field: text('field'),
    // Compact JSON kept as text: readers search it, and NULL (no value) is not the JSON text `null`.
    oldValueJson: text('old_value_json'),
    newValueJson: text('new_value_json'),
    sourceRef: text('source_ref'),
    occurredAt: time('occurred_at').notNull(),
  },
  (table) => [
    index('idx_cse_workspace').on(table.workspaceId, table.occurredAt),
    index('idx_cse_entity').on(table.entityId),
  ],
);

/** Moments at which an agent lacked something about the company. */
export const knowledgeGapSignals = sqliteTable(
  'knowledge_gap_signals',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    kind: text('kind')
      .$type<
        | 'ask_unattended'
        | 'ask_unanswered'
        | 'ask_answered'
        | 'retrieval_empty'
        | 'run_no_output'
        | 'placeholder_doc'
      >()
      .notNull(),
    question: text('question').notNull(),
    answer: text('answer'),
    /** For `placeholder_doc`, the document's id. */
    excerpt: text('excerpt'),
    runId: text('run_id'),
    sessionId: text('session_id'),
    agentId: text('agent_id'),
    /** Null while the signal is open. */
    consumedAt: time('consumed_at'),
    gapId: text('gap_id'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_kgs_open').on(table.workspaceId, table.consumedAt, table.createdAt),
    index('idx_kgs_question').on(table.workspaceId, table.kind, table.question),
  ],
);

/** One missing company fact each, as a question to the owner. */
export const knowledgeGaps = sqliteTable(
  'knowledge_gaps',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    factKey: text('fact_key').notNull(),
    label: text('label').notNull(),
    question: text('question').notNull(),
    answerShape: text('answer_shape').$type<'choice' | 'text'>().notNull(),
    options: jsonList('options'),
    proposedValue: text('proposed_value'),
    why: text('why').notNull(),
    evidenceCount: integer('evidence_count').notNull().default(0),
    blockedRuns: integer('blocked_runs').notNull().default(0),
    evidenceRunIds: jsonList('evidence_run_ids').notNull().default([]),
    status: text('status').$type<'open' | 'answered' | 'dismissed'>().notNull().default('open'),
    claimId: text('claim_id'),
    feedItemId: text('feed_item_id'),
    lastSeenAt: time('last_seen_at').notNull(),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_kg_fact').on(table.workspaceId, table.factKey)],
);
