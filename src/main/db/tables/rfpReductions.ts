/*
 * Declares the SQLite tables for narrowing a scan's findings down to a selection and for keeping
 * account of what the work may cost. A scan can have many numbered attempts, but the partial
 * unique index lets one at a time be unfinished: while attempt 2 is `running` or `interrupted`,
 * inserting attempt 3 as `reserved` fails, and it fits once 2 is `completed`, `failed` or
 * `cancelled`. Selection items belong to an attempt and a selection revision, so a later revision
 * can be written beside an earlier one. Budget rows hold their run id as plain text, without a
 * foreign key, so they don't depend on the run's row existing.
 */
import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonList, jsonRecord, time } from './columns.ts';
import { playbooks } from './playbooks.ts';
import { rfpScanCandidates, rfpScans } from './rfpScans.ts';
import { workflowRuns } from './runs.ts';

/**
 * A function and not a shared constant, because a Drizzle column builder belongs to the table it
 * is built into; the three tables here each call it for a fresh one. The reference sits in an
 * arrow function, so it is resolved lazily. It names no delete action, so with foreign keys
 * enforced SQLite refuses to delete a scan while a reduction, selection item or budget row still
 * points to it. That differs from `playbookId` and `runId` on a reduction, which turn null when
 * their row goes; the attempt then still has `reservedRunId` to tell which run it was meant for.
 */
const scanId = () =>
  text('scan_id')
    .notNull()
    .references(() => rfpScans.id);

/** One attempt to choose, assess and publish what a scan found. Its holder writes under a lease. */
export const rfpScanReductions = sqliteTable(
  'rfp_scan_reductions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: scanId(),
    attempt: integer('attempt').notNull(),
    parentAttemptId: text('parent_attempt_id'),
    /** The id that the run will get; `runId` is set once it exists. */
    reservedRunId: text('reserved_run_id').notNull(),
    playbookId: text('playbook_id').references(() => playbooks.id, { onDelete: 'set null' }),
    runId: text('run_id').references(() => workflowRuns.id, { onDelete: 'set null' }),
    status: text('status')
      .$type<'reserved' | 'queued' | 'running' | 'interrupted' | 'completed' | 'failed' | 'cancelled'>()
      .notNull(),
    phase: text('phase').notNull(),
    /** Goes up with every claim, so that the writes of an earlier holder change nothing. */
    leaseGeneration: integer('lease_generation').notNull().default(0),
    leaseOwner: text('lease_owner'),
    heartbeatAt: time('heartbeat_at'),
    leaseExpiresAt: time('lease_expires_at'),
    inputRevision: integer('input_revision').notNull().default(0),
    selectionRevision: integer('selection_revision'),
    checkpoint: jsonRecord('checkpoint_json').notNull().default({}),
    error: text('error'),
    stopReason: text('stop_reason'),
    report: jsonRecord('report_json'),
    resultSnapshot: jsonRecord('result_snapshot_json'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    finishedAt: time('finished_at'),
  },
  (table) => [
    uniqueIndex('uniq_rfp_reduction_attempt').on(table.scanId, table.attempt),
    uniqueIndex('uniq_rfp_reduction_reserved_run').on(table.reservedRunId),
    uniqueIndex('uniq_rfp_reduction_run')
      .on(table.runId)
      .where(sql`run_id IS NOT NULL`),
    uniqueIndex('uniq_rfp_reduction_active')
      .on(table.scanId)
      .where(sql`status IN ('reserved', 'queued', 'running', 'interrupted')`),
    index('idx_rfp_reduction_workspace_scan').on(table.workspaceId, table.scanId, table.attempt),
  ],
);

/** What a reduction made of each group of observations. */
export const rfpScanSelectionItems = sqliteTable(
  'rfp_scan_selection_items',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: scanId(),
    reductionId: text('reduction_id')
      .notNull()
      .references(() => rfpScanReductions.id),
    selectionRevision: integer('selection_revision').notNull(),
    groupKey: text('group_key').notNull(),
    sourceIds: jsonList('source_ids_json').notNull(),
    observationIds: jsonList('observation_ids_json').notNull(),
    candidateId: text('candidate_id').references(() => rfpScanCandidates.id),
    screeningVersion: text('screening_version').notNull(),
    score: real('score'),
    lane: text('lane')
      .$type<'exact' | 'ranked' | 'uncertain' | 'diversity' | 'audit' | 'deferred'>()
      .notNull(),
    /** `selected`, or why not. */
    decision: text('decision').notNull(),
    reasons: jsonList('reasons_json').notNull().default([]),
    rank: integer('rank').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_rfp_selection_item').on(table.reductionId, table.selectionRevision, table.groupKey),
    index('idx_rfp_selection_candidate').on(table.workspaceId, table.reductionId, table.candidateId),
  ],
);

/** What each piece of a scan's work may cost, and what it did. */
export const rfpScanBudgetReservations = sqliteTable(
  'rfp_scan_budget_reservations',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: scanId(),
    runId: text('run_id').notNull(),
    phase: text('phase')
      .$type<'discovery' | 'screening' | 'verification' | 'assessment' | 'repair'>()
      .notNull(),
    workUnitKey: text('work_unit_key').notNull(),
    attempt: integer('attempt').notNull(),
    /** In millionths of a US dollar. */
    reservedCostMicros: integer('reserved_cost_micros').notNull(),
    reservedCalls: integer('reserved_calls').notNull(),
    settledCostMicros: integer('settled_cost_micros'),
    settledCalls: integer('settled_calls'),
    /** `unknown` counts at what was reserved. */
    chargeStatus: text('charge_status').$type<'reserved' | 'settled' | 'unknown'>().notNull(),
    usage: jsonRecord('usage_json'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_rfp_budget_request').on(
      table.scanId,
      table.runId,
      table.phase,
      table.workUnitKey,
      table.attempt,
    ),
    index('idx_rfp_budget_scan').on(table.workspaceId, table.scanId, table.phase),
  ],
);
