import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { RunCompileOverride } from '#shared/schemas/compilationError.ts';
import type { OutputJudgeVerdict } from '#shared/schemas/outputJudgeVerdict.ts';
import { flag, jsonList, jsonRecord, jsonValue, time } from './columns.ts';

/** One run of a playbook or of an ad-hoc task. The queue stands in these rows too. */
export const workflowRuns = sqliteTable(
  'workflow_runs',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    /** Empty for an ad-hoc task. */
    playbookId: text('playbook_id').notNull().default(''),
    playbookName: text('playbook_name').notNull().default(''),
    playbookVersion: integer('playbook_version'),
    agentId: text('agent_id').notNull(),
    agentName: text('agent_name').notNull().default(''),
    agentVersion: integer('agent_version'),
    status: text('status')
      .$type<
        | 'queued'
        | 'running'
        | 'step_running'
        | 'awaiting_approval'
        | 'awaiting_input'
        | 'awaiting_step_advance'
        | 'paused'
        | 'interrupted'
        | 'completed'
        | 'completed_with_errors'
        | 'failed'
        | 'cancelled'
      >()
      .notNull()
      .default('queued'),
    /** Null counts as `normal`. */
    mode: text('mode').$type<'normal' | 'rehearsal'>(),
    triggerKind: text('trigger_kind').$type<
      | 'manual'
      | 'room_message'
      | 'rehearsal'
      | 'schedule'
      | 'room_background'
      | 'event'
      | 'email'
      | 'webhook'
      | 'chat_handoff'
      | 'system'
    >(),
    /** The hook that started the run. */
    triggeredBy: text('triggered_by'),
    approvalPolicy: text('approval_policy').$type<ApprovalPolicy>().notNull().default('interactive'),
    /** What the owner chose in place of the agent's model. */
    model: text('model'),
    runtimeSnapshot: jsonRecord('runtime_snapshot'),
    /** The playbook as it was when the run was prepared, with its compiled plan. */
    playbookSnapshot: jsonRecord('playbook_snapshot'),
    inputs: jsonRecord('inputs').notNull().default({}),
    stepCursor: integer('step_cursor').notNull().default(0),
    /** The question that the run waits for. */
    pendingInput: jsonRecord('pending_input'),
    /** A list, or once the run has a quality score a record with the list in `items`. */
    outputs: jsonValue<unknown[] | { _quality: number; items: unknown[] } | null>('outputs')
      .notNull()
      .default([]),
    /** In US dollars. */
    cost: real('cost').notNull().default(0),
    error: text('error'),
    startTime: time('start_time').notNull(),
    endTime: time('end_time'),
    /** The place in the queue; null for a queued run that somebody has claimed. */
    queuedAt: time('queued_at'),
    /** The process that executes the run. */
    leaseOwner: text('lease_owner'),
    leaseExpiresAt: time('lease_expires_at'),
    lastHeartbeat: time('last_heartbeat'),
    transientRetryCount: integer('transient_retry_count'),
    autoResumeCount: integer('auto_resume_count'),
    autoApproveAll: flag('auto_approve_all'),
    autoApproveTools: flag('auto_approve_tools'),
    stepMode: flag('step_mode').notNull().default(false),
    briefingText: text('briefing_text'),
    runConfig: jsonRecord('run_config'),
    compileOverrides: jsonList<RunCompileOverride>('compile_overrides'),
    verifierVerdict: jsonValue('verifier_verdict'),
    outputJudgeVerdictJson: jsonRecord<OutputJudgeVerdict>('output_judge_verdict_json'),
    /** The events of a run without steps. */
    eventLogJson: jsonList<Record<string, unknown>>('event_log_json'),
    runSummary: jsonRecord('run_summary'),
    /** Counters, each under a key of its own. */
    runMetrics: jsonRecord<Record<string, number>>('run_metrics'),
    wesExplainProgressJson: jsonRecord('wes_explain_progress_json'),
    roomId: text('room_id'),
    /** The card that the run works on. */
    roomItemId: text('room_item_id'),
    parentRunId: text('parent_run_id'),
    parentChatSessionId: text('parent_chat_session_id'),
    /** The to-do that the run works on. */
    taskId: text('task_id'),
    taskTitle: text('task_title'),
    notifiedAt: time('notified_at'),
    /** Hidden from the lists. */
    dismissedAt: time('dismissed_at'),
  },
  (table) => [
    // Also holds what the list of runs shows, which in the row lies behind megabytes of snapshot and outputs.
    index('idx_workflow_runs_workspace').on(
      table.workspaceId,
      table.startTime,
      table.status,
      table.mode,
      table.parentRunId,
      table.dismissedAt,
      table.id,
      table.playbookId,
      table.playbookName,
      table.agentId,
      table.agentName,
      table.triggerKind,
      table.triggeredBy,
      table.cost,
      table.endTime,
      table.roomId,
      table.taskId,
      table.taskTitle,
      table.notifiedAt,
      sql`CASE WHEN json_valid(playbook_snapshot) THEN playbook_snapshot ->> '$.finalOutput.destination' END`,
      sql`CASE WHEN json_valid(playbook_snapshot) THEN json_array_length(playbook_snapshot -> '$.steps') END`,
      table.error,
      table.runSummary,
      table.inputs,
    ),
    index('idx_workflow_runs_outcome').on(table.workspaceId, table.status, table.endTime, table.mode),
    // The few runs that the brief tells of, found without reading past the snapshots of all others.
    index('idx_workflow_runs_brief')
      .on(table.workspaceId, table.status, table.endTime)
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> 'notifyOnBrief' END = 1`),
    index('idx_workflow_runs_status').on(table.status, table.queuedAt),
    index('idx_workflow_runs_playbook').on(table.playbookId, table.startTime),
    index('idx_workflow_runs_agent').on(table.agentId, table.startTime),
    index('idx_workflow_runs_task').on(table.taskId, table.startTime),
    index('idx_workflow_runs_triggered').on(table.triggeredBy, table.startTime),
    index('idx_workflow_runs_room').on(table.roomId, table.status, table.queuedAt),
    index('idx_workflow_runs_rfp_group')
      .on(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.rfpScanGroupId' END`)
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.rfpScanGroupId' END IS NOT NULL`),
    index('idx_workflow_runs_proposal_request')
      .on(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.proposalRequest.requestId' END`)
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.proposalRequest.requestId' END IS NOT NULL`),
    index('idx_workflow_runs_room_item')
      .on(table.roomItemId, table.startTime)
      .where(sql`room_item_id IS NOT NULL`),
    // The runs on a card, and which of its buttons each came from. Queries must spell the expressions alike.
    index('idx_workflow_runs_room_card')
      .on(
        sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomResultUpdate.id' END`,
        sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomCardAction.key' END`,
        table.startTime,
        table.status,
      )
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomResultUpdate.id' END IS NOT NULL`),
    // The few runs that the start and a raised budget look for.
    index('idx_workflow_runs_room_followups')
      .on(table.workspaceId, table.status)
      .where(
        sql`CASE WHEN json_valid(inputs) THEN json_array_length(inputs -> '$.roomPendingFollowups') END > 0`,
      ),
    index('idx_workflow_runs_room_budget_pause')
      .on(table.workspaceId, table.status)
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomBudgetPause' END IS NOT NULL`),
    // The few runs that have held a message back, with a mark of whether the owner has decided.
    index('idx_workflow_runs_held_back')
      .on(
        sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$._heldBack' END`,
        table.playbookId,
        table.startTime,
      )
      .where(sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$._heldBack' END IS NOT NULL`),
    // What every start looks for: the runs that a process held.
    index('idx_workflow_runs_leased')
      .on(table.leaseOwner)
      .where(sql`lease_owner IS NOT NULL`),
    // Whom a list names for many runs, without reading their rows. SQLite must be told to use it.
    index('idx_workflow_runs_names').on(table.id, table.agentName, table.playbookName, table.agentId),
    index('idx_workflow_runs_parent').on(table.parentRunId),
    index('idx_workflow_runs_parent_chat').on(table.parentChatSessionId),
  ],
);
