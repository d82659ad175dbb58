/*
 * Keeps the bid opportunities of each workspace and the requirements drawn from them. An
 * opportunity is identified by workspace and `dedupKey`, so a source that gives the same record
 * again has to update the row, as a second insert is refused. What the source says and what was
 * decided about it, such as stage, bid decision and outcome, share one row, so a refresh must
 * write only the source's columns. Requirements name their opportunity without a foreign key, so
 * deleting it does not remove them.
 */
import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { RfpBidDecision, RfpStage, RfpStageMove } from '#shared/rfp/stages.ts';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

/**
 * SQLite evaluates the index expressions on every write, and `->>` raises an error on malformed
 * JSON; the `json_valid` guard yields null instead, so such a row can still be stored. A query has
 * to repeat an expression exactly to use its index. `refNumber` is unique within a workspace, but
 * SQLite treats nulls as distinct, so rows without a number do not collide.
 */
export const rfpOpportunities = sqliteTable(
  'rfp_opportunities',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    /** Shared with the opportunity's feed card. */
    dedupKey: text('dedup_key').notNull(),
    // Up to `verificationLevel`: rewritten each time the source gives the record again.
    title: text('title').notNull(),
    agency: text('agency'),
    solicitationNumber: text('solicitation_number'),
    url: text('url'),
    /** In US dollars. */
    estimatedValue: real('estimated_value'),
    /** As the source writes it. */
    responseDeadline: text('response_deadline'),
    locations: jsonList('locations'),
    setAside: text('set_aside'),
    naicsCodes: jsonList('naics_codes'),
    matchScore: integer('match_score'),
    verificationLevel: text('verification_level'),
    stage: text('stage').$type<RfpStage>().notNull().default('discovered'),
    stageUpdatedAt: time('stage_updated_at'),
    stageHistory: jsonList<RfpStageMove>('stage_history'),
    bidDecision: text('bid_decision').$type<RfpBidDecision>().notNull().default('undecided'),
    bidDecisionReason: text('bid_decision_reason'),
    bidDecidedAt: time('bid_decided_at'),
    ownerId: text('owner_id'),
    proposalArtifactId: text('proposal_artifact_id'),
    submissionStatus: text('submission_status'),
    outcome: text('outcome'),
    outcomeReason: text('outcome_reason'),
    outcomeAt: time('outcome_at'),
    /** Against the company's own facts; preferred to `matchScore`. */
    groundedFit: integer('grounded_fit'),
    groundedFitAt: time('grounded_fit_at'),
    /** Given by a trigger when the row is inserted, so the insert itself returns none. */
    refNumber: integer('ref_number'),
    feedItemId: text('feed_item_id'),
    runId: text('run_id'),
    playbookId: text('playbook_id'),
    payload: jsonRecord('payload'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_rfp_opps_identity').on(table.workspaceId, table.dedupKey),
    index('idx_rfp_opps_source').on(
      table.workspaceId,
      sql`CASE WHEN json_valid(payload) THEN payload ->> '$.sourceId' END`,
      sql`CASE WHEN json_valid(payload) THEN payload ->> '$.externalId' END`,
    ),
    // Home asks for them every few seconds.
    index('idx_rfp_opps_amended')
      .on(table.workspaceId)
      .where(sql`CASE WHEN json_valid(payload) THEN payload ->> '$.__amendedAt' END IS NOT NULL`),
    index('idx_rfp_opps_stage').on(table.workspaceId, table.stage),
    uniqueIndex('rfp_opportunities_ref_number').on(table.workspaceId, table.refNumber),
  ],
);

/**
 * A `keyHash` occurs once per opportunity, whatever the `source`: the same hash from `payload` and
 * from `solicitation` cannot become two rows, while another opportunity may use it freely.
 * `orderIdx` defaults to 0 and is not unique, so sorting by it alone may leave ties.
 */
export const rfpRequirements = sqliteTable(
  'rfp_requirements',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    opportunityId: text('opportunity_id').notNull(),
    keyHash: text('key_hash').notNull(),
    text: text('text').notNull(),
    category: text('category'),
    mandatory: flag('mandatory').notNull().default(false),
    status: text('status').notNull().default('unknown'),
    confidence: real('confidence'),
    evidenceIds: jsonList('evidence_ids'),
    orderIdx: integer('order_idx').notNull().default(0),
    source: text('source').$type<'payload' | 'solicitation'>().notNull().default('payload'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('idx_rfp_reqs_identity').on(table.opportunityId, table.keyHash),
    index('idx_rfp_reqs_opportunity').on(table.opportunityId, table.status),
  ],
);
