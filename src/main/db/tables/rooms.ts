import { sql } from 'drizzle-orm';
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { StoredProgramDefinition } from '#shared/rooms/programDefinition.ts';
import { flag, jsonList, jsonRecord, jsonValue, time } from './columns.ts';

/** The programs that a workspace made or installed; the built-in ones have no row. */
export const programs = sqliteTable(
  'programs',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    roomHandle: text('room_handle').notNull(),
    definitionJson: jsonRecord<StoredProgramDefinition>('definition_json').notNull(),
    status: text('status').$type<'active' | 'archived'>().notNull().default('active'),
    origin: text('origin').notNull().default('user'),
    createdAt: time('created_at').notNull(),
    /** For an archived program, when it was archived. */
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [index('idx_programs_workspace').on(table.workspaceId, table.status)],
);

/** What a room is for and what it must not do. */
export const programCharters = sqliteTable(
  'program_charters',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    goalText: text('goal_text').notNull().default(''),
    /** One guardrail on each line. */
    guardrailsText: text('guardrails_text').notNull().default(''),
    cadenceJson: jsonRecord('cadence_json'),
    controlsJson: jsonRecord('controls_json'),
    /** Set while the owner has paused the room. */
    pausedAt: time('paused_at'),
    updatedAt: time('updated_at').notNull(),
    updatedBy: text('updated_by').notNull().default('user'),
  },
  (table) => [uniqueIndex('uniq_program_charters_program').on(table.workspaceId, table.programId)],
);

/** The room of a program in a workspace. Its id is the room id. */
export const programRoomInstances = sqliteTable(
  'program_room_instances',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    sessionId: text('session_id').notNull(),
    /** Always the agent of the session. */
    executorAgentId: text('executor_agent_id').notNull(),
    provenance: text('provenance').$type<'created' | 'legacy_adopted'>().notNull().default('created'),
    createdAt: time('created_at').notNull(),
    /** The run that holds the room. */
    activeRunId: text('active_run_id'),
    /** How many claims in a row went to runs that continued after a wait. */
    continuationStreak: integer('continuation_streak').notNull().default(0),
    queueAdopted: flag('queue_adopted').notNull().default(false),
    queueProcessingEnabled: flag('queue_processing_enabled').notNull().default(false),
    /** The policy of the background checks; null when they were never configured. */
    backgroundJson: jsonRecord('background_json'),
    /** The plan that resolves the room's cases, and what it was built for. */
    resolverPlaybookId: text('resolver_playbook_id'),
    resolverSetupRevision: integer('resolver_setup_revision'),
    resolverConnectionId: text('resolver_connection_id'),
  },
  (table) => [
    uniqueIndex('uniq_room_instances_program').on(table.workspaceId, table.programId),
    uniqueIndex('uniq_room_instances_session').on(table.sessionId),
  ],
);

/** What a room was asked to do, each with the one run that does it. */
export const programRoomRequests = sqliteTable(
  'program_room_requests',
  {
    /** The table's key, so that the store assigns it and never gives a number twice. */
    acceptanceSequence: integer('acceptance_sequence').primaryKey({ autoIncrement: true }),
    id: text('id').notNull(),
    roomId: text('room_id').notNull(),
    workspaceId: text('workspace_id').notNull(),
    /** The submitter's retry key. */
    clientRequestId: text('client_request_id').notNull(),
    kind: text('kind').notNull(),
    objective: text('objective').notNull(),
    requesterKind: text('requester_kind').$type<'local_user' | 'responsibility'>().notNull(),
    requesterAccountId: text('requester_account_id'),
    requesterResponsibilityId: text('requester_responsibility_id'),
    runId: text('run_id').notNull(),
    acceptedAt: time('accepted_at').notNull(),
    /** Suggested next messages. */
    nextStepsJson: jsonList('next_steps_json'),
  },
  (table) => [
    uniqueIndex('uniq_room_requests_id').on(table.id),
    uniqueIndex('uniq_room_requests_client').on(table.roomId, table.clientRequestId),
    uniqueIndex('uniq_room_requests_run').on(table.runId),
    index('idx_room_requests_order').on(table.roomId, table.acceptanceSequence),
    index('idx_room_requests_workspace').on(table.workspaceId, table.acceptedAt),
  ],
);

/** A question that a room's run put to another agent. */
export const programRoomConsultations = sqliteTable(
  'program_room_consultations',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    parentRunId: text('parent_run_id').notNull(),
    status: text('status').$type<'running' | 'completed' | 'failed' | 'interrupted'>().notNull(),
    endedAt: time('ended_at'),
  },
  (table) => [
    index('idx_room_consultations_run').on(table.parentRunId),
    index('idx_room_consultations_running')
      .on(table.workspaceId)
      .where(sql`status = 'running'`),
  ],
);

/** The older store of what a room saved: still read and emptied, never added to. */
export const programRoomKnowledge = sqliteTable(
  'program_room_knowledge',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    knowledgeKey: text('knowledge_key').notNull(),
    summary: text('summary').notNull(),
    revision: integer('revision').notNull().default(1),
    sourceJson: jsonRecord('source_json').notNull(),
    savedAt: time('saved_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_room_knowledge_key').on(table.workspaceId, table.programId, table.knowledgeKey),
  ],
);

/** The buttons that a model made for a card. Rows are never changed; the newest of a card holds. */
export const roomCardActionSets = sqliteTable(
  'room_card_action_sets',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    cardId: text('card_id').notNull(),
    contentKey: text('content_key').notNull(),
    actionsJson: jsonList<unknown>('actions_json').notNull(),
    droppedJson: jsonList<unknown>('dropped_json').notNull().default([]),
    homeworkJson: jsonValue('homework_json'),
    model: text('model').notNull(),
    inputTokens: integer('input_tokens').notNull().default(0),
    outputTokens: integer('output_tokens').notNull().default(0),
    costUsd: real('cost_usd').notNull().default(0),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_room_card_action_sets_card').on(table.cardId, table.createdAt),
    index('idx_room_card_action_sets_program').on(table.workspaceId, table.programId, table.createdAt),
  ],
);

/** The chart of accounts of a QuickBooks connection, as last fetched. */
export const quickbooksAccountCache = sqliteTable('quickbooks_account_cache', {
  connectionId: text('connection_id').primaryKey(),
  workspaceId: text('workspace_id').notNull(),
  accountsJson: jsonList<unknown>('accounts_json').notNull(),
  fetchedAt: time('fetched_at').notNull(),
});
