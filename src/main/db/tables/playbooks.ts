/*
 * Stores playbooks and two kinds of rows that hang from them: the data sources they hand to
 * connection tools, and a record of each promotion. Both refer to the playbook with a cascade, so
 * deleting it takes them along without further code. A promotion also points to the authoring
 * session it came from, but that link is merely emptied when the session goes. SQLite carries out
 * these actions only on a connection where foreign keys are switched on.
 */
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { PlaybookFinalOutput, PlaybookOutputDef } from '#shared/schemas/playbookOutput.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import type { SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { authoringSessions } from './authoring.ts';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

/**
 * `requiredTools` and `outputs` are never null and start as empty lists, whereas the other lists
 * may be null and need a check before use. The ids of agents, program, session and run are plain
 * text without foreign keys: deleting what they name leaves them standing, so a lookup may find
 * nothing. The index on workspace and name serves lookups and sorting but does not make names
 * unique. `listed` defaults to true, so whoever creates a playbook that should stay out of the
 * library has to pass false.
 */
export const playbooks = sqliteTable(
  'playbooks',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    category: text('category').notNull().default(''),
    status: text('status').$type<'active' | 'draft' | 'archived'>().notNull().default('active'),
    /** Shown in the playbook library; guided tasks and the rooms' own playbooks are not. */
    listed: flag('listed').notNull().default(true),
    version: integer('version').notNull().default(1),
    instructions: text('instructions'),
    /** Null: the instructions alone say what to do. */
    steps: jsonList<PlaybookStep>('steps'),
    inputs: jsonList<PlaybookParam>('inputs'),
    requiredTools: jsonList('required_tools').notNull().default([]),
    requiredCredentials: jsonList<{ name?: string; field?: string }>('required_credentials'),
    forbiddenTools: jsonList('forbidden_tools'),
    outputs: jsonList('outputs').notNull().default([]),
    outputSchema: jsonList<PlaybookOutputDef>('output_schema'),
    finalOutput: jsonRecord<PlaybookFinalOutput>('final_output'),
    sampleOutput: text('sample_output'),
    outputDestination: jsonRecord<OutputDestination>('output_destination'),
    approvalRequired: flag('approval_required').notNull().default(false),
    requireApprovals: jsonList('require_approvals'),
    approvalPolicy: text('approval_policy').$type<ApprovalPolicy>(),
    defaultAgentId: text('default_agent_id'),
    collaboratorAgentIds: jsonList('collaborator_agent_ids'),
    trigger: jsonRecord<TriggerConfig>('trigger'),
    guardrails: jsonList('guardrails'),
    successCriteria: jsonList<SuccessCriterion>('success_criteria'),
    /** The compiled plan. */
    planData: jsonRecord('plan_data'),
    semanticPlanSnapshotJson: jsonRecord('semantic_plan_snapshot_json'),
    requirementsSnapshotJson: jsonRecord('requirements_snapshot_json'),
    sourceAuthoringSessionId: text('source_authoring_session_id'),
    taskConfig: jsonRecord<TaskConfig>('task_config'),
    programId: text('program_id'),
    consecutiveFailures: integer('consecutive_failures').notNull().default(0),
    recurrencePausedAt: time('recurrence_paused_at'),
    usageCount: integer('usage_count').notNull().default(0),
    createdAt: time('created_at').notNull(),
    lastModified: time('last_modified').notNull(),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
  },
  (table) => [
    index('idx_playbooks_workspace').on(table.workspaceId, table.name),
    index('idx_playbooks_program').on(table.programId),
  ],
);

/** The data sources that a playbook hands to a connection tool which asks for them. */
export const playbookSources = sqliteTable(
  'playbook_sources',
  {
    id: text('id').primaryKey(),
    playbookId: text('playbook_id')
      .notNull()
      .references(() => playbooks.id, { onDelete: 'cascade' }),
    workspaceId: text('workspace_id').notNull(),
    mcpId: text('mcp_id').notNull(),
    sourceTypeId: text('source_type_id').notNull(),
    label: text('label').notNull(),
    recipeId: text('recipe_id'),
    configJson: jsonRecord('config_json'),
    enabled: flag('enabled').notNull().default(true),
    lastSuccess: time('last_success'),
    lastError: text('last_error'),
    lastResultCount: integer('last_result_count'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_playbook_sources_playbook').on(table.playbookId),
    index('idx_playbook_sources_workspace').on(table.workspaceId),
  ],
);

/**
 * `authoringSessionId` must stay nullable, or the `set null` action would fail and block the
 * deletion of the session. After that deletion the row still tells the version, the hash and who
 * promoted it. The index on playbook and version reads a history in order of version, but it is
 * not unique: the database would accept version 1 twice for the same playbook. The index on the
 * session spares a scan of the whole table when a session is deleted.
 */
export const playbookPromotionHistory = sqliteTable(
  'playbook_promotion_history',
  {
    id: text('id').primaryKey(),
    playbookId: text('playbook_id')
      .notNull()
      .references(() => playbooks.id, { onDelete: 'cascade' }),
    authoringSessionId: text('authoring_session_id').references(() => authoringSessions.id, {
      onDelete: 'set null',
    }),
    promotionVersion: integer('promotion_version').notNull(),
    compiledFromHash: text('compiled_from_hash').notNull(),
    wesVersion: text('wes_version').notNull(),
    promotedAt: time('promoted_at').notNull(),
    promotedBy: text('promoted_by').notNull(),
    notes: text('notes'),
  },
  (table) => [
    index('idx_playbook_promotion_history_playbook').on(table.playbookId, table.promotionVersion),
    index('idx_playbook_promotion_history_session').on(table.authoringSessionId),
  ],
);
