/*
 * Defines the tables that keep evidence about runs: repairs, tool outputs, plan state, dependency
 * checks, contract events and declared progress. They link to a run by a plain `runId` without a
 * foreign key, so SQLite neither removes rows with the run nor refuses a row whose run is gone,
 * and whoever deletes a run must set `runDeletedAt` here. Tool calls, observed state and declared
 * progress meet on `runId` and `stepId`: a step may have many rows in `runOutputMap` but only one
 * each in `runPlanState` and `runPlanProgress`, so writing it again there must update. Each table
 * has an index led by `runId` and another led by `workspaceId`.
 */
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

// These rows outlive their run: deleting it stamps `runDeletedAt`.

export const repairEvents = sqliteTable(
  'repair_events',
  {
    eventId: text('event_id').primaryKey(),
    runId: text('run_id').notNull(),
    workspaceId: text('workspace_id').notNull(),
    playbookId: text('playbook_id'),
    stepId: text('step_id').notNull(),
    attemptNumber: integer('attempt_number').notNull(),
    failureClass: text('failure_class')
      .$type<'auth' | 'rate_limit' | 'data' | 'llm' | 'api' | 'logic'>()
      .notNull(),
    failureReason: text('failure_reason').notNull(),
    failureMode: text('failure_mode'),
    mode: text('mode').$type<'auto' | 'assisted' | 'replan' | 'escalate'>().notNull(),
    strategy: text('strategy').notNull(),
    strategySource: text('strategy_source')
      .$type<'tool_contract' | 'workspace_learning' | 'taxonomy_default' | 'user_choice'>()
      .notNull(),
    toolName: text('tool_name'),
    patchedStepJson: jsonRecord('patched_step_json'),
    userPrompt: text('user_prompt'),
    userResponse: text('user_response'),
    outcome: text('outcome').$type<'fixed' | 'still_failing' | 'escalated' | 'aborted'>(),
    outcomeAt: time('outcome_at'),
    startedAt: time('started_at').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    index('idx_repair_events_run_step').on(table.runId, table.stepId, table.attemptNumber),
    index('idx_repair_events_run_started').on(table.runId, table.startedAt),
    index('idx_repair_events_workspace_started').on(table.workspaceId, table.startedAt),
  ],
);

/**
 * Shared by `runOutputMap`, where each tool call must have a value, and `runPlanState`, where null
 * is possible and has to be handled apart from these six. If a step made three calls, the map can
 * hold three different values for it, while the plan state has room for one, since its row is
 * unique for the run and step. `$type` checks only at compile time and adds no constraint to the
 * column: a new value needs no change to the table, but after a rename the rows already stored
 * still return the old string under the new type.
 */
type Validation = 'no_contract' | 'drifted' | 'untyped' | 'unreadable' | 'typed' | 'invalid';

/** Which step of the plan each tool call of a run belongs to, and whether its output met the contract. */
export const runOutputMap = sqliteTable(
  'run_output_map',
  {
    entryId: text('entry_id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id').notNull(),
    planId: text('plan_id'),
    planVersion: integer('plan_version'),
    /** Only for the correlations `confident` and `repeat`. */
    stepId: text('step_id'),
    callId: text('call_id'),
    callIndex: integer('call_index').notNull(),
    toolName: text('tool_name').notNull(),
    outputKey: text('output_key'),
    correlation: text('correlation')
      .$type<'confident' | 'repeat' | 'ambiguous' | 'scaffolding' | 'unmatched'>()
      .notNull(),
    outcome: text('outcome').$type<'ok' | 'error' | 'denied' | 'rejected'>(),
    validation: text('validation').$type<Validation>().notNull(),
    definitionId: text('definition_id'),
    definitionVersion: text('definition_version'),
    contractHash: text('contract_hash'),
    liveContractHash: text('live_contract_hash'),
    parseError: text('parse_error'),
    /** Names and types only, no values. */
    shapeJson: jsonRecord('shape_json'),
    substituted: flag('substituted').notNull().default(false),
    createdAt: time('created_at').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    index('idx_run_output_map_run').on(table.runId),
    index('idx_run_output_map_run_step').on(table.runId, table.stepId),
    index('idx_run_output_map_workspace_created').on(table.workspaceId, table.createdAt),
  ],
);

/** Whether a run was seen to complete each step of its compiled plan. */
export const runPlanState = sqliteTable(
  'run_plan_state',
  {
    entryId: text('entry_id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id').notNull(),
    planId: text('plan_id'),
    planVersion: integer('plan_version'),
    stepId: text('step_id').notNull(),
    stepIndex: integer('step_index').notNull(),
    toolName: text('tool_name'),
    outputKey: text('output_key'),
    optional: flag('optional').notNull().default(false),
    riskLevel: text('risk_level'),
    approvalRequired: flag('approval_required').notNull().default(false),
    state: text('state')
      .$type<'observed' | 'substituted' | 'failed' | 'ambiguous' | 'unobserved'>()
      .notNull(),
    validation: text('validation').$type<Validation>(),
    callIndex: integer('call_index'),
    /** Written while the run went on, not after it. */
    provisional: flag('provisional').notNull().default(false),
    createdAt: time('created_at').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    index('idx_run_plan_state_run').on(table.runId),
    uniqueIndex('idx_run_plan_state_run_step').on(table.runId, table.stepId),
    index('idx_run_plan_state_workspace_created').on(table.workspaceId, table.createdAt),
  ],
);

/** What a run needed when it was prepared, and whether each of these was there. */
export const dependencyReceipts = sqliteTable(
  'dependency_receipts',
  {
    receiptId: text('receipt_id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id'),
    playbookId: text('playbook_id'),
    manifestHash: text('manifest_hash').notNull(),
    mode: text('mode').$type<'interactive' | 'unattended' | 'rehearsal'>().notNull(),
    status: text('status').$type<'ready' | 'degraded' | 'blocked'>().notNull(),
    checkedAt: time('checked_at').notNull(),
    expiresAt: time('expires_at').notNull(),
    resolutionsJson: jsonList<Record<string, unknown>>('resolutions_json').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    index('idx_dependency_receipts_run').on(table.runId),
    index('idx_dependency_receipts_workspace_checked').on(table.workspaceId, table.checkedAt),
    index('idx_dependency_receipts_playbook').on(table.playbookId, table.checkedAt),
  ],
);

/** What gates decided and observers saw of how runs kept to their contracts. Rows are only ever added. */
export const contractEvents = sqliteTable(
  'contract_events',
  {
    eventId: text('event_id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id'),
    stepId: text('step_id'),
    callId: text('call_id'),
    kind: text('kind').notNull(),
    mode: text('mode').$type<'log_only' | 'enforced'>().notNull(),
    outcome: text('outcome'),
    reasonCode: text('reason_code').notNull(),
    toolName: text('tool_name'),
    detailJson: jsonRecord('detail_json'),
    createdAt: time('created_at').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    index('idx_contract_events_run').on(table.runId),
    index('idx_contract_events_workspace_created').on(table.workspaceId, table.createdAt),
  ],
);

/** What the agent says of each step of its compiled plan, whatever the evidence says. */
export const runPlanProgress = sqliteTable(
  'run_plan_progress',
  {
    entryId: text('entry_id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    runId: text('run_id').notNull(),
    planId: text('plan_id'),
    planVersion: integer('plan_version'),
    stepId: text('step_id').notNull(),
    stepIndex: integer('step_index').notNull(),
    displayLabel: text('display_label').notNull(),
    declaredStatus: text('declared_status').$type<'pending' | 'done' | 'skip'>().notNull(),
    updatedAt: time('updated_at').notNull(),
    runDeletedAt: time('run_deleted_at'),
  },
  (table) => [
    uniqueIndex('idx_run_plan_progress_run_step').on(table.runId, table.stepId),
    index('idx_run_plan_progress_workspace').on(table.workspaceId),
  ],
);
