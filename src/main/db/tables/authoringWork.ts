/*
 * Declares the tables for the work done within an authoring session: its events, the state of its
 * steps, its compile sessions with their attempts, and the talks about steps that fail. All hang
 * on the session by cascading foreign keys, the attempts by way of their compile session. Where
 * SQLite enforces foreign keys, deleting a session therefore clears all of it, and a row cannot be
 * inserted before its parent. Step ids are plain text without a foreign key, so the tables agree
 * on a step only by using the same id.
 */
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AuthoringEventType } from '#shared/schemas/authoringEvent.ts';
import type { AuthoringStepStateRecord as Step } from '#shared/schemas/authoringStepState.ts';
import type { CompileSession } from '#shared/schemas/compileSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { authoringSessions } from './authoring.ts';
import { flag, jsonList, jsonRecord, jsonValue, time } from './columns.ts';

/**
 * The type of a step's field without null and undefined. Whether a column may be null is said by
 * notNull, which Drizzle adds to the row type by itself; a type from here only describes a value
 * that is present.
 */
type Field<Name extends keyof Step> = NonNullable<Step[Name]>;

/**
 * A function and not a shared constant, so that each table gets a column builder of its own. All
 * of them thereby have the same column name, notNull and cascade.
 */
const ofSession = () =>
  text('authoring_session_id')
    .notNull()
    .references(() => authoringSessions.id, { onDelete: 'cascade' });

/**
 * Numbers count within a session: two sessions can both have an event 0, but a second event 0 in
 * one of them fails on the unique index. Writers that took the same next number are thus caught at
 * the insert. The other index serves events of one type in their order.
 */
export const authoringEvents = sqliteTable(
  'authoring_events',
  {
    eventId: text('event_id').primaryKey(),
    authoringSessionId: ofSession(),
    sequence: integer('sequence').notNull(),
    ts: time('ts').notNull(),
    type: text('type').$type<AuthoringEventType>().notNull(),
    payloadJson: jsonRecord('payload_json').notNull(),
  },
  (table) => [
    uniqueIndex('idx_authoring_events_sequence').on(table.authoringSessionId, table.sequence),
    index('idx_authoring_events_type').on(table.authoringSessionId, table.type, table.sequence),
  ],
);

/**
 * The key is the pair of session and step, so the same step id may occur in several sessions but
 * once in each. ordinal has an integer of its own and no unique index: the table does not keep two
 * steps from sharing a place. A step starts as proposed, with its counters and last cost at 0; the
 * columns of its last test stay null until one is noted.
 */
export const authoringStepStates = sqliteTable(
  'authoring_step_states',
  {
    authoringSessionId: ofSession(),
    stepId: text('step_id').notNull(),
    ordinal: integer('ordinal').notNull(),
    state: text('state').$type<Step['state']>().notNull().default('proposed'),
    proposedBy: text('proposed_by').$type<Step['proposedBy']>().notNull(),
    lastTestRunId: text('last_test_run_id'),
    lastTestStatus: text('last_test_status').$type<Field<'lastTestStatus'>>(),
    lastTestAt: time('last_test_at'),
    physicalStepSnapshotJson: jsonRecord<PhysicalStep>('physical_step_snapshot_json'),
    blockingErrorIdsJson: jsonList('blocking_error_ids_json'),
    staleReason: text('stale_reason').$type<Field<'staleReason'>>(),
    staleSince: time('stale_since'),
    consecutiveFailureCount: integer('consecutive_failure_count').notNull().default(0),
    userEdited: flag('user_edited').notNull().default(false),
    lastTestCostUsd: real('last_test_cost_usd').notNull().default(0),
    testCostHistoryJson: jsonList<Field<'testCostHistory'>[number]>('test_cost_history_json'),
    compileFixAttempts: integer('compile_fix_attempts').notNull().default(0),
    validationMode: text('validation_mode').$type<Step['validationMode']>().default('none'),
    validationEvidenceJson: jsonRecord<Field<'validationEvidence'>>('validation_evidence_json'),
    failureHistoryJson: jsonList<Step['failureHistory'][number]>('failure_history_json'),
    userConfirmationJson: jsonRecord<Field<'userConfirmation'>>('user_confirmation_json'),
    lastOutputHash: text('last_output_hash'),
    repairTraceJson: jsonList<Step['repairTrace'][number]>('repair_trace_json'),
    observationEvidenceJson: jsonRecord<Field<'observationEvidence'>>('observation_evidence_json'),
    /** The planner's preview of what the step delivers. */
    mockOutputJson: jsonValue('mock_output_json'),
  },
  (table) => [
    primaryKey({ columns: [table.authoringSessionId, table.stepId] }),
    index('idx_authoring_step_states_state').on(table.state),
  ],
);

/**
 * Limits on money and time have no default and must be given at the start, while what is used of
 * them begins at 0. The elapsed time is stored in milliseconds apart from the start and the pause,
 * so it need not equal the end minus the start. endedAt and cancelReason may be null.
 */
export const authoringCompileSessions = sqliteTable(
  'authoring_compile_sessions',
  {
    id: text('id').primaryKey(),
    authoringSessionId: ofSession(),
    workspaceId: text('workspace_id').notNull(),
    state: text('state').$type<CompileSession['state']>().notNull(),
    currentStepId: text('current_step_id'),
    budgetMaxUsd: real('budget_max_usd').notNull(),
    budgetSpentUsd: real('budget_spent_usd').notNull().default(0),
    wallClockStartedAt: time('wall_clock_started_at').notNull(),
    wallClockPausedAt: time('wall_clock_paused_at'),
    wallClockElapsedMs: integer('wall_clock_elapsed_ms').notNull().default(0),
    wallClockMaxMs: integer('wall_clock_max_ms').notNull(),
    globalJudgeVerdictJson: jsonValue('global_judge_verdict_json'),
    createdAt: time('created_at').notNull(),
    endedAt: time('ended_at'),
    cancelReason: text('cancel_reason'),
  },
  (table) => [
    index('idx_authoring_compile_sessions_session').on(table.authoringSessionId, table.createdAt),
    index('idx_authoring_compile_sessions_state').on(table.state),
  ],
);

/**
 * A step can have several rows here, told apart by attemptNumber. The index on compile session,
 * step and number gives them in order but is not unique, so distinct numbers are up to the writer.
 * status is open text, without a union of allowed words.
 */
export const authoringCompileStepAttempts = sqliteTable(
  'authoring_compile_step_attempts',
  {
    id: text('id').primaryKey(),
    compileSessionId: text('compile_session_id')
      .notNull()
      .references(() => authoringCompileSessions.id, { onDelete: 'cascade' }),
    stepId: text('step_id').notNull(),
    attemptNumber: integer('attempt_number').notNull(),
    workflowRunId: text('workflow_run_id'),
    status: text('status').notNull(),
    repairEventId: text('repair_event_id'),
    outputHash: text('output_hash'),
    costUsd: real('cost_usd').notNull().default(0),
    reviewDecisionJson: jsonRecord('review_decision_json'),
    startedAt: time('started_at').notNull(),
    endedAt: time('ended_at'),
  },
  (table) => [
    index('idx_authoring_compile_step_attempts_step').on(
      table.compileSessionId,
      table.stepId,
      table.attemptNumber,
    ),
  ],
);

/** What passes between the compile agent and the planner about a step that will not work. */
export const stepNegotiationLog = sqliteTable(
  'step_negotiation_log',
  {
    id: text('id').primaryKey(),
    authoringSessionId: ofSession(),
    stepId: text('step_id').notNull(),
    actor: text('actor').$type<'compile_agent' | 'planner'>().notNull(),
    eventType: text('event_type').$type<'escalation' | 'planner_response' | 'resolution'>().notNull(),
    failureClass: text('failure_class'),
    observation: text('observation'),
    recommendedChange: text('recommended_change'),
    plannerActionJson: jsonRecord('planner_action_json'),
    outcome: text('outcome').$type<'pending' | 're_escalated' | 'succeeded'>().notNull().default('pending'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_step_negotiation_log_step').on(table.authoringSessionId, table.stepId, table.createdAt),
  ],
);
