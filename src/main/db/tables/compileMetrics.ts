import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, time } from './columns.ts';

// Measurements of the playbook compiler. Nothing decides by them.

/** The older compiler against the compile agent, on one playbook. */
export const compileShadowMetrics = sqliteTable(
  'compile_shadow_metrics',
  {
    id: text('id').primaryKey(),
    recordedAt: time('recorded_at').notNull(),
    playbookId: text('playbook_id').notNull(),
    compilerContextHash: text('compiler_context_hash').notNull(),
    legacyErrorCount: integer('legacy_error_count').notNull(),
    legacyHardCount: integer('legacy_hard_count').notNull(),
    legacyClarificationCount: integer('legacy_clarification_count').notNull(),
    agentTerminationReason: text('agent_termination_reason').notNull(),
    agentActionCount: integer('agent_action_count').notNull(),
    agentTurnCount: integer('agent_turn_count').notNull(),
    agentEscalationCount: integer('agent_escalation_count').notNull(),
    agentErrorCount: integer('agent_error_count').notNull(),
    agentHardCount: integer('agent_hard_count').notNull(),
    errorSetStrictlyBetter: flag('error_set_strictly_better').notNull(),
    zeroTouch: flag('zero_touch').notNull(),
    forbiddenTokenFailures: integer('forbidden_token_failures').notNull(),
    costUsd: real('cost_usd').notNull(),
    wallMs: integer('wall_ms').notNull(),
    reactContractViolations: integer('react_contract_violations').notNull().default(0),
    invariantCacheHits: integer('invariant_cache_hits').notNull().default(0),
    stuckNudgeCount: integer('stuck_nudge_count').notNull().default(0),
    replayable: flag('replayable').notNull().default(false),
    forceEscalationsPromoted: integer('force_escalations_promoted').notNull().default(0),
    forceEscalationsAdvisoryOnly: integer('force_escalations_advisory_only').notNull().default(0),
  },
  (table) => [
    index('idx_compile_shadow_metrics_recorded_at').on(table.recordedAt),
    index('idx_compile_shadow_metrics_playbook').on(table.playbookId, table.recordedAt),
  ],
);

/** What the compile agent did, in order. Each action starts from the plan that the one before left. */
export const compileActionLog = sqliteTable(
  'compile_action_log',
  {
    id: text('id').primaryKey(),
    recordedAt: time('recorded_at').notNull(),
    workspaceId: text('workspace_id').notNull(),
    playbookId: text('playbook_id').notNull(),
    compileRunId: text('compile_run_id').notNull(),
    compilerContextHash: text('compiler_context_hash').notNull(),
    actionIndex: integer('action_index').notNull(),
    toolName: text('tool_name').notNull(),
    argsSchemaVersion: integer('args_schema_version').notNull(),
    // JSON that its writers and readers handle as text.
    argsJson: text('args_json').notNull(),
    appliedResultJson: text('applied_result_json'),
    reasoning: text('reasoning'),
    hashVersion: integer('hash_version').notNull(),
    prePlanHash: text('pre_plan_hash').notNull(),
    postPlanHash: text('post_plan_hash').notNull(),
  },
  (table) => [
    uniqueIndex('idx_compile_action_log_run_action').on(table.compileRunId, table.actionIndex),
    index('idx_compile_action_log_recorded_at').on(table.recordedAt),
    index('idx_compile_action_log_playbook').on(table.playbookId, table.recordedAt),
  ],
);

/** The output that a step was expected to have, against what it had. */
export const compilePredictionMetrics = sqliteTable(
  'compile_prediction_metrics',
  {
    id: text('id').primaryKey(),
    recordedAt: time('recorded_at').notNull(),
    authoringSessionId: text('authoring_session_id').notNull(),
    stepId: text('step_id').notNull(),
    toolName: text('tool_name'),
    runId: text('run_id'),
    observedFingerprint: text('observed_fingerprint').notNull(),
    observedFieldCount: integer('observed_field_count').notNull(),
    recordCount: integer('record_count').notNull(),
    confidence: text('confidence').$type<'empty' | 'partial' | 'confident'>().notNull(),
    observedProducing: flag('observed_producing').notNull(),
    predictedAvailable: flag('predicted_available').notNull(),
    predictedFieldCount: integer('predicted_field_count').notNull().default(0),
    missingPredictedCount: integer('missing_predicted_count').notNull().default(0),
    extraObservedCount: integer('extra_observed_count').notNull().default(0),
    shapeMatched: flag('shape_matched').notNull().default(false),
  },
  (table) => [
    index('idx_compile_prediction_metrics_recorded_at').on(table.recordedAt),
    index('idx_compile_prediction_metrics_session').on(table.authoringSessionId, table.recordedAt),
  ],
);
