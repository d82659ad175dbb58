/*
 * Declares the table of authoring sessions, with one row for the whole state of a session: its
 * intent, the plans made from it, the rehearsal, the judge's verdict and the promotion to a
 * playbook. The JSON columns other than the intent may be null, so a row can exist before the
 * later stages have produced anything. Each session hangs on a chat, and other tables can refer to
 * its id in turn.
 */
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { AuthoringState } from '#shared/schemas/authoringState.ts';
import { chatSessions } from './chats.ts';
import { flag, jsonRecord, time } from './columns.ts';

/**
 * Where foreign keys are enforced, deleting the chat deletes the session too, while the ids of
 * playbooks and runs are plain text and may outlive what they name. lastEventSequence starts at -1
 * so that adding one gives the first number: -1 + 1 = 0. The lease has an owner and an expiry,
 * both null at first, and belongs together: an owner without a time would never run out.
 * chainRehearsalStatus can be null as well as not_run, and pacedAuthoring null as well as false,
 * so readers must handle both.
 */
export const authoringSessions = sqliteTable(
  'authoring_sessions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    createdBy: text('created_by').notNull(),
    createdAt: time('created_at').notNull(),
    lastActivityAt: time('last_activity_at').notNull(),
    state: text('state').$type<AuthoringState>().notNull().default('drafting'),
    intentJson: jsonRecord('intent_json').notNull(),
    workSpecJson: jsonRecord('work_spec_json'),
    logicalPlanJson: jsonRecord('logical_plan_json'),
    physicalPlanSnapshotJson: jsonRecord('physical_plan_snapshot_json'),
    compileDiagnosticsJson: jsonRecord('compile_diagnostics_json'),
    /** The planner's chat. */
    chatSessionId: text('chat_session_id')
      .notNull()
      .references(() => chatSessions.id, { onDelete: 'cascade' }),
    promotedPlaybookId: text('promoted_playbook_id'),
    promotedAt: time('promoted_at'),
    intendedApprovalPolicy: text('intended_approval_policy')
      .$type<ApprovalPolicy>()
      .notNull()
      .default('interactive'),
    promoteLeaseOwner: text('promote_lease_owner'),
    promoteLeaseExpiresAt: time('promote_lease_expires_at'),
    /** The first event has the number 0. */
    lastEventSequence: integer('last_event_sequence').notNull().default(-1),
    revision: integer('revision').notNull().default(0),
    playbookDraftJson: jsonRecord('playbook_draft_json'),
    requirementsJson: jsonRecord('requirements_json'),
    draftPlanJson: jsonRecord('draft_plan_json'),
    draftAttemptCount: integer('draft_attempt_count').notNull().default(0),
    chainRehearsalRunId: text('chain_rehearsal_run_id'),
    chainRehearsalRevision: integer('chain_rehearsal_revision'),
    chainRehearsalStatus: text('chain_rehearsal_status').$type<
      'not_run' | 'running' | 'passed' | 'failed' | 'stale'
    >(),
    chainRehearsalSummaryJson: jsonRecord('chain_rehearsal_summary_json'),
    chainRehearsalCompletedAt: time('chain_rehearsal_completed_at'),
    outputJudgeVerdictJson: jsonRecord('output_judge_verdict_json'),
    outputJudgeRunId: text('output_judge_run_id'),
    /** The failed run that the session investigates. */
    sourceRunId: text('source_run_id'),
    failureContextJson: jsonRecord('failure_context_json'),
    pinnedFailureStepId: text('pinned_failure_step_id'),
    semanticPlanJson: jsonRecord('semantic_plan_json'),
    semanticCompileResultJson: jsonRecord('semantic_compile_result_json'),
    readinessRuleVersion: text('readiness_rule_version').notNull().default('readiness/0.1'),
    authoringMode: text('authoring_mode').$type<'semantic_ir' | 'legacy'>().notNull().default('semantic_ir'),
    activeCompileSessionId: text('active_compile_session_id'),
    pacedAuthoring: flag('paced_authoring'),
    pendingStageGate: text('pending_stage_gate').$type<'draft' | 'compiled'>(),
  },
  (table) => [
    index('idx_authoring_sessions_workspace').on(table.workspaceId, table.lastActivityAt),
    index('idx_authoring_sessions_chat').on(table.chatSessionId),
    index('idx_authoring_sessions_state').on(table.state),
  ],
);
