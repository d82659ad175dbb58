/*
 * Declares the tables that carry a room from its first draft to its working connections. A setup
 * starts as a `draft` at revision 1, and its revisions and chosen accounts are stored in rows of
 * their own under the setup id and revision number. An account chosen for revision 2 therefore
 * leaves the choice of revision 1 as it was. The activation columns can be null, since a draft has
 * no program or accepted plan yet. Interview cards and source bindings are keyed by program and
 * not by setup, so they are reached through `activatedProgramId`. No foreign keys back these
 * links, so writers must keep them consistent.
 */
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonRecord, time } from './columns.ts';

/** A room in the making, and after activation the record of what the owner accepted. */
export const programRoomSetups = sqliteTable(
  'program_room_setups',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    status: text('status').$type<'draft' | 'activated'>().notNull().default('draft'),
    currentRevision: integer('current_revision').notNull().default(1),
    originalIntent: text('original_intent').notNull(),
    activatedProgramId: text('activated_program_id'),
    activationResultJson: jsonRecord('activation_result_json'),
    acceptedProposalJson: jsonRecord('accepted_proposal_json'),
    acceptedPlanJson: jsonRecord('accepted_plan_json'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    activatedAt: time('activated_at'),
  },
  (table) => [index('idx_room_setups_program').on(table.workspaceId, table.activatedProgramId)],
);

/**
 * Keeps each numbered version of a setup as its own row, while `currentRevision` on the setup
 * tells which one is in force. That number defaults to 1 without creating a row here, so the
 * writer has to insert revision 1 as well, and later has to add the new row and move the number
 * together, best in one transaction. The unique index catches a race: if two writers both read 2
 * and insert revision 3, the second fails and doesn't store a rival version. The proposal and plan
 * can't be null, but capability notes left out of an insert are stored as an empty object.
 */
export const programRoomSetupRevisions = sqliteTable(
  'program_room_setup_revisions',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    setupId: text('setup_id').notNull(),
    revision: integer('revision').notNull(),
    goalText: text('goal_text').notNull(),
    proposalJson: jsonRecord('proposal_json').notNull(),
    operationalPlanJson: jsonRecord('operational_plan_json').notNull(),
    capabilityNotesJson: jsonRecord('capability_notes_json').notNull().default({}),
    createdAt: time('created_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_room_setup_revisions_number').on(table.setupId, table.revision)],
);

/** The account that the owner chose for an integration in one revision of a setup. */
export const programRoomSetupBindings = sqliteTable(
  'program_room_setup_bindings',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    setupId: text('setup_id').notNull(),
    setupRevision: integer('setup_revision').notNull(),
    integrationId: text('integration_id').notNull(),
    connectionId: text('connection_id').notNull(),
    status: text('status').$type<'ready' | 'missing' | 'checking' | 'revoked'>().notNull(),
    verifiedAt: time('verified_at'),
    identityJson: jsonRecord<{ label?: string }>('identity_json').notNull().default({}),
    accessJson: jsonRecord<{ readReady?: boolean; writeReady?: boolean }>('access_json')
      .notNull()
      .default({}),
    /** Why the binding is not ready. */
    lastError: text('last_error'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_room_setup_bindings_integration').on(
      table.setupId,
      table.setupRevision,
      table.integrationId,
    ),
    index('idx_room_setup_bindings_connection').on(table.connectionId),
  ],
);

/** The cards of a room's setup interview. */
export const programRoomSetupItems = sqliteTable(
  'program_room_setup_items',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    roomId: text('room_id').notNull(),
    /** The turn that posted the card. */
    runId: text('run_id').notNull(),
    kind: text('kind').$type<'question' | 'connection' | 'facts' | 'settings'>().notNull(),
    payloadJson: jsonRecord('payload_json').notNull(),
    state: text('state')
      .$type<'open' | 'answered' | 'applied' | 'dismissed' | 'superseded'>()
      .notNull()
      .default('open'),
    createdAt: time('created_at').notNull(),
    resolvedAt: time('resolved_at'),
  },
  (table) => [
    index('idx_room_setup_items_room').on(table.roomId, table.createdAt),
    index('idx_room_setup_items_program').on(table.workspaceId, table.programId, table.state),
    index('idx_room_setup_items_run').on(table.runId),
  ],
);

/** The connection behind each source of a room. */
export const programSourceBindings = sqliteTable(
  'program_source_bindings',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    sourceKey: text('source_key').notNull(),
    connectionId: text('connection_id').notNull(),
    integrationId: text('integration_id').notNull(),
    /** Null for a binding that was made without a check. */
    verifiedAt: time('verified_at'),
    configJson: jsonRecord('config_json').notNull().default({}),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_program_source_bindings_key').on(table.workspaceId, table.programId, table.sourceKey),
    index('idx_program_source_bindings_connection').on(table.connectionId),
  ],
);
