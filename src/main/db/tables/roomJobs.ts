/*
 * Declares the tables for the work a room does on its own and for the credits its model calls use.
 * A firing of a standing job is claimed by inserting a row keyed by job and trigger, so a second
 * insert for the same firing fails and cannot start the work twice. The claim copies the plan
 * revision and so still tells which plan it was made under after the job moves on. Both kinds of
 * planned work take their common columns from one function that builds fresh ones on each call.
 * Their `dedupeKey` is unique in a room whatever the status, so a cancelled item still blocks its
 * key.
 */
import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonRecord, time } from './columns.ts';

/** The standing jobs of a room. */
export const programRoomResponsibilities = sqliteTable(
  'program_room_responsibilities',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    roomId: text('room_id').notNull(),
    setupId: text('setup_id').notNull(),
    setupRevision: integer('setup_revision').notNull(),
    responsibilityKey: text('responsibility_key').notNull(),
    kind: text('kind').$type<'operational' | 'stewardship'>().notNull(),
    title: text('title').notNull(),
    accountableAgentId: text('accountable_agent_id').notNull(),
    planRevision: integer('plan_revision').notNull().default(1),
    /** The entry of the plan that the owner accepted. */
    planJson: jsonRecord('plan_json').notNull(),
    planHash: text('plan_hash').notNull(),
    physicalPlanHash: text('physical_plan_hash').notNull(),
    /** The hidden playbook that does the job. */
    playbookId: text('playbook_id').notNull(),
    hookId: text('hook_id'),
    status: text('status').$type<'active' | 'paused' | 'blocked'>().notNull().default('active'),
    blockedReason: text('blocked_reason'),
    checkpointJson: jsonRecord('checkpoint_json').notNull().default({}),
    lastCheckedAt: time('last_checked_at'),
    nextEligibleAt: time('next_eligible_at'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_room_responsibilities_program').on(table.workspaceId, table.programId),
    index('idx_room_responsibilities_playbook').on(table.playbookId),
  ],
);

/** One claim for each firing of a job. */
export const programRoomResponsibilityRuns = sqliteTable(
  'program_room_responsibility_runs',
  {
    /** Also the client request id of the claim's room request. */
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    responsibilityId: text('responsibility_id').notNull(),
    triggerKey: text('trigger_key').notNull(),
    triggerKind: text('trigger_kind').notNull(),
    planRevision: integer('plan_revision').notNull(),
    /** Chosen with the claim, before the run exists. */
    runId: text('run_id'),
    status: text('status').$type<'claimed' | 'queued' | 'completed' | 'failed'>().notNull(),
    error: text('error'),
    claimedAt: time('claimed_at').notNull(),
    completedAt: time('completed_at'),
  },
  (table) => [
    uniqueIndex('uniq_room_responsibility_runs_firing').on(table.responsibilityId, table.triggerKey),
    index('idx_room_responsibility_runs_newest').on(table.responsibilityId, table.claimedAt),
    index('idx_room_responsibility_runs_run').on(table.runId),
    index('idx_room_responsibility_runs_claimed')
      .on(table.workspaceId)
      .where(sql`status = 'claimed'`),
  ],
);

/**
 * The room id is the primary key, so a room has one limit at most, and setting it again means
 * updating that row or upserting. Code that compares spending with the limit must test for 0
 * first: with a limit of 0, a plain check of 2 credits against it would find 2 > 0 and refuse a
 * call that should be unlimited. The limit has no default, so an insert must give one. Credits are
 * floating-point here and in the reservations, so sums can be off by a tiny amount: adding 0.1 ten
 * times in plain floating point gives slightly less than 1.
 */
export const programRoomBudgets = sqliteTable('program_room_budgets', {
  roomId: text('room_id').primaryKey(),
  workspaceId: text('workspace_id').notNull(),
  /** 0 means no limit. */
  monthlyLimitCredits: real('monthly_limit_credits').notNull(),
  updatedAt: time('updated_at').notNull(),
  updatedByKind: text('updated_by_kind').notNull().default('local_owner'),
});

/** What was set aside for each model call of a room, and what the call then cost. */
export const programRoomBudgetReservations = sqliteTable(
  'program_room_budget_reservations',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    roomId: text('room_id').notNull(),
    requestId: text('request_id').notNull(),
    runId: text('run_id'),
    periodStart: text('period_start').notNull(),
    reservedCredits: real('reserved_credits').notNull(),
    settledCredits: real('settled_credits'),
    status: text('status').$type<'reserved' | 'settled' | 'unknown'>().notNull().default('reserved'),
    createdAt: time('created_at').notNull(),
    settledAt: time('settled_at'),
  },
  (table) => [
    // With the amounts, so that the sums before every model call read no rows.
    index('idx_room_budget_reservations_period').on(
      table.roomId,
      table.periodStart,
      table.status,
      table.reservedCredits,
      table.settledCredits,
    ),
  ],
);

/** Work that a room planned for itself. */
const plannedWork = () => ({
  id: text('id').primaryKey(),
  workspaceId: text('workspace_id').notNull(),
  programId: text('program_id').notNull(),
  roomId: text('room_id').notNull(),
  dedupeKey: text('dedupe_key').notNull(),
  title: text('title').notNull(),
  status: text('status')
    .$type<'planned' | 'working' | 'blocked' | 'completed' | 'cancelled'>()
    .notNull()
    .default('planned'),
  blockReason: text('block_reason'),
  createdAt: time('created_at').notNull(),
  updatedAt: time('updated_at').notNull(),
});

/** Follow-ups: drafts that a later background check is to finish. */
export const programRoomNextActions = sqliteTable(
  'program_room_next_actions',
  {
    ...plannedWork(),
    actionKind: text('action_kind').$type<'finish_draft'>().notNull().default('finish_draft'),
    targetCardId: text('target_card_id').notNull(),
    targetRevision: integer('target_revision').notNull(),
    sourceRevision: text('source_revision').notNull(),
    acceptedScopeFingerprint: text('accepted_scope_fingerprint').notNull(),
    originRunId: text('origin_run_id').notNull(),
    lastRunId: text('last_run_id'),
    attemptCount: integer('attempt_count').notNull().default(0),
    nextStep: text('next_step').notNull(),
    eligibleAt: time('eligible_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_room_next_actions_key').on(table.roomId, table.dedupeKey),
    index('idx_room_next_actions_due').on(table.roomId, table.status, table.eligibleAt),
    index('idx_room_next_actions_origin_run').on(table.originRunId),
    index('idx_room_next_actions_last_run').on(table.lastRunId),
  ],
);

/** Tasks that a room derived from its goal. */
export const programRoomGoalTasks = sqliteTable(
  'program_room_goal_tasks',
  {
    ...plannedWork(),
    kind: text('kind').$type<'prepare_room_artifact'>().notNull().default('prepare_room_artifact'),
    evidenceKind: text('evidence_kind').$type<'artifact' | 'record'>().notNull(),
    evidenceId: text('evidence_id').notNull(),
    evidenceRevision: text('evidence_revision').notNull(),
    scopeFingerprint: text('scope_fingerprint').notNull(),
    reason: text('reason').notNull(),
    expectedArtifact: text('expected_artifact').notNull(),
    plannerRunId: text('planner_run_id').notNull(),
    workerRunId: text('worker_run_id'),
    artifactId: text('artifact_id'),
  },
  (table) => [
    uniqueIndex('uniq_room_goal_tasks_key').on(table.roomId, table.dedupeKey),
    index('idx_room_goal_tasks_status').on(table.roomId, table.status, table.createdAt),
    index('idx_room_goal_tasks_planner_run').on(table.plannerRunId),
    index('idx_room_goal_tasks_worker_run').on(table.workerRunId),
  ],
);
