/*
 * Defines the steps of a run, their executions, the agent attempts made for them and the owner's
 * commands. Deletion flows down from `workflowRuns`: a run takes its steps, attempts and commands
 * with it, and a step takes its executions and attempts. SQLite does this only on connections with
 * foreign keys switched on, and then rows must also be inserted parent first. `runCommands.stepId`
 * has no such link, so a command can name a step that has no row.
 */
import { sql } from 'drizzle-orm';
import { foreignKey, index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, jsonRecord, time } from './columns.ts';
import { workflowRuns } from './runs.ts';

/**
 * A function, so that each table gets a column builder of its own instead of sharing one object.
 * The tables that use it lose their rows with the run, unlike the evidence tables, whose `run_id`
 * has no reference.
 */
const runId = () =>
  text('run_id')
    .notNull()
    .references(() => workflowRuns.id, { onDelete: 'cascade' });

/**
 * A plan step can have one row in a run: a second row with the same `runId` and `planStepId` is
 * refused. SQLite treats nulls as distinct in a unique index, so any number of steps without a
 * `planStepId` fit in one run. A fresh row has `attemptCount` 1 but `retryCount` 0, so the two
 * can't be compared directly.
 */
export const runSteps = sqliteTable(
  'run_steps',
  {
    id: text('id').primaryKey(),
    runId: runId(),
    name: text('name').notNull(),
    type: text('type').$type<'action' | 'decision' | 'approval' | 'parallel'>().notNull(),
    /** `repaired`: completed after at least one repair. */
    status: text('status')
      .$type<'pending' | 'running' | 'completed' | 'failed' | 'awaiting_approval' | 'skipped' | 'repaired'>()
      .notNull()
      .default('pending'),
    autoApprove: flag('auto_approve').notNull().default(false),
    /** Retries after the answer failed the run's checks; `attemptCount` counts repairs. */
    retryCount: integer('retry_count').notNull().default(0),
    startTime: time('start_time'),
    endTime: time('end_time'),
    output: jsonRecord('output'),
    eventLog: jsonList<Record<string, unknown>>('event_log'),
    attemptCount: integer('attempt_count').notNull().default(1),
    planStepId: text('plan_step_id'),
  },
  (table) => [
    index('idx_run_steps_run').on(table.runId),
    index('idx_run_steps_status').on(table.status),
    uniqueIndex('uniq_run_steps_plan_step').on(table.runId, table.planStepId),
  ],
);

/**
 * Has no `runId`, so finding the executions of a run means joining through `runSteps`. No unique
 * index covers step, `branchIndex` and `retryAttempt`, so the database accepts two rows that agree
 * in all three. `parentExecId` isn't a foreign key: deleting a parent execution alone leaves its
 * children in place.
 */
export const runStepExecutions = sqliteTable(
  'run_step_executions',
  {
    id: text('id').primaryKey(),
    runStepId: text('run_step_id')
      .notNull()
      .references(() => runSteps.id, { onDelete: 'cascade' }),
    parentExecId: text('parent_exec_id'),
    branchIndex: integer('branch_index').notNull().default(0),
    status: text('status')
      .$type<'pending' | 'running' | 'completed' | 'failed' | 'cancelled' | 'skipped'>()
      .notNull()
      .default('pending'),
    retryAttempt: integer('retry_attempt').notNull().default(0),
    startTime: time('start_time'),
    endTime: time('end_time'),
    output: jsonRecord('output'),
    eventLog: jsonList<Record<string, unknown>>('event_log'),
    error: text('error'),
  },
  (table) => [
    index('idx_run_step_exec_step').on(table.runStepId),
    index('idx_run_step_exec_status').on(table.status),
  ],
);

/**
 * Attempt numbers are unique within a run and step: number 1 may occur for two steps, but not
 * twice for one. Deleting an attempt also deletes those that descend from it through
 * `parentAttemptId`; the indexes on parent and step let these cascades find rows without a full
 * scan. An `eventCursor` of 0 means no event was taken yet; at 3, the next is 4.
 */
export const agentExecutionAttempts = sqliteTable(
  'agent_execution_attempts',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: runId(),
    stepId: text('step_id')
      .notNull()
      .references(() => runSteps.id, { onDelete: 'cascade' }),
    parentAttemptId: text('parent_attempt_id'),
    attemptNumber: integer('attempt_number').notNull(),
    agentId: text('agent_id').notNull(),
    correlationId: text('correlation_id').notNull(),
    backend: text('backend').notNull(),
    adapterVersion: text('adapter_version').notNull(),
    configDigest: text('config_digest').notNull(),
    providerSessionId: text('provider_session_id'),
    providerTurnId: text('provider_turn_id'),
    checkpointRef: text('checkpoint_ref'),
    /** The number of the last event taken; the first is 1. */
    eventCursor: integer('event_cursor').notNull().default(0),
    startedAt: time('started_at').notNull(),
    endedAt: time('ended_at'),
    transportOutcome: text('transport_outcome').$type<'returned' | 'failed' | 'aborted'>(),
  },
  (table) => [
    foreignKey({ columns: [table.parentAttemptId], foreignColumns: [table.id] }).onDelete('cascade'),
    uniqueIndex('uniq_agent_attempt_number').on(table.runId, table.stepId, table.attemptNumber),
    index('idx_agent_attempt_parent').on(table.parentAttemptId),
    index('idx_agent_attempt_step').on(table.stepId),
  ],
);

/** The owner's decisions about a run, written before they are acted on. */
export const runCommands = sqliteTable(
  'run_commands',
  {
    id: text('id').primaryKey(),
    runId: runId(),
    stepId: text('step_id'),
    type: text('type')
      .$type<'approve' | 'reject' | 'provide_input' | 'approve_all' | 'steer' | 'approve_tools'>()
      .notNull(),
    payload: jsonRecord('payload'),
    createdAt: time('created_at').notNull(),
    consumedAt: time('consumed_at'),
    stepAttempt: integer('step_attempt'),
    commandSeq: integer('command_seq'),
    dedupeKey: text('dedupe_key'),
    origin: text('origin'),
  },
  (table) => [
    // A step that runs again asks again, so an equal command that was acted on is no duplicate.
    uniqueIndex('uniq_run_commands_pending')
      .on(table.dedupeKey)
      .where(sql`consumed_at IS NULL`),
    index('idx_run_commands_run').on(table.runId),
    index('idx_run_commands_pending').on(table.runId, table.consumedAt),
    index('idx_run_commands_created_origin').on(table.createdAt, table.origin),
  ],
);
