import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import type {
  OpportunitySnapshot,
  PilotConfig,
  PilotDecision,
  PilotMaterials,
  PilotScanState,
} from '#shared/rfp/emailPilot.ts';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

/** A coordinator who mails one person and their colleagues about bids, from the owner's Gmail account. */
export const rfpEmailPilots = sqliteTable(
  'rfp_email_pilots',
  {
    id: text('id').primaryKey(),
    principalId: text('principal_id').notNull(),
    workspaceId: text('workspace_id').notNull(),
    agentId: text('agent_id').notNull(),
    connectionId: text('connection_id').notNull(),
    config: jsonRecord<PilotConfig>('config').notNull(),
    account: text('account').notNull(),
    /** Gmail's history id up to which the mailbox has been read. */
    cursor: text('cursor'),
    enabled: flag('enabled').notNull().default(false),
    verified: flag('verified').notNull().default(false),
    /** Mail that was queued under an older one is never sent. */
    grantVersion: integer('grant_version').notNull().default(1),
    challengeHash: text('challenge_hash'),
    challengeExpires: time('challenge_expires'),
    error: text('error'),
    /** Null makes the next sync read every known thread. */
    lastSync: time('last_sync'),
    retryAfter: time('retry_after'),
    failures: integer('failures').notNull().default(0),
    scanState: jsonRecord<PilotScanState>('scan_state'),
    /** YYYY-MM-DD, in the pilot's zone. */
    lastDigestDay: text('last_digest_day'),
    scanRetryAt: time('scan_retry_at'),
    /** Earlier mail never opens a conversation. */
    createdAt: time('created_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_rfp_email_pilots_workspace').on(table.workspaceId)],
);

const pilotId = () =>
  text('pilot_id')
    .notNull()
    .references(() => rfpEmailPilots.id, { onDelete: 'cascade' });

export const rfpEmailColleagues = sqliteTable(
  'rfp_email_colleagues',
  {
    id: text('id').primaryKey(),
    pilotId: pilotId(),
    address: text('address').notNull(),
    name: text('name').notNull(),
    state: text('state').$type<'invited' | 'active' | 'removed'>().notNull(),
    challengeHash: text('challenge_hash'),
    challengeExpires: time('challenge_expires'),
    verifiedAt: time('verified_at'),
    /** Stays when they are invited again: what they answered before it does not count. */
    removedAt: time('removed_at'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_rfp_email_colleagues_address').on(table.pilotId, table.address)],
);

/** One private thread with one person. */
export const rfpEmailConversations = sqliteTable(
  'rfp_email_conversations',
  {
    id: text('id').primaryKey(),
    pilotId: pilotId(),
    digestKey: text('digest_key').notNull(),
    origin: text('origin').$type<'digest' | 'inbound'>().notNull().default('digest'),
    /** A colleague's address; null for the main recipient. */
    recipient: text('recipient'),
    subject: text('subject').notNull(),
    createdAt: time('created_at').notNull(),
    coverage: text('coverage').notNull(),
    snapshots: jsonList<OpportunitySnapshot>('snapshots').notNull(),
    /** This and the template are what was approved when the conversation began. */
    companyMaterial: text('company_material').notNull(),
    template: text('template').notNull(),
  },
  (table) => [uniqueIndex('uniq_rfp_email_conversations_key').on(table.pilotId, table.digestKey)],
);

const conversationId = () =>
  text('conversation_id')
    .notNull()
    .references(() => rfpEmailConversations.id, { onDelete: 'cascade' });

export const rfpEmailMessages = sqliteTable(
  'rfp_email_messages',
  {
    id: text('id').primaryKey(),
    pilotId: pilotId(),
    conversationId: conversationId(),
    /** Gmail's id. */
    providerId: text('provider_id').notNull(),
    threadId: text('thread_id').notNull(),
    /** The Message-ID header; empty when it has none that a reply could name. */
    messageId: text('message_id').notNull(),
    receivedAt: time('received_at').notNull(),
    state: text('state')
      .$type<'pending' | 'coordinating' | 'held' | 'skipped' | 'failed' | 'processed'>()
      .notNull(),
    attempts: integer('attempts').notNull().default(0),
    coordinatorRunId: text('coordinator_run_id'),
    coordinatorError: text('coordinator_error'),
    actionJson: jsonRecord('action_json'),
    decisionJson: jsonRecord<PilotDecision>('decision_json'),
    /** The writer's own words. */
    body: text('body').notNull(),
    materialsJson: jsonRecord<PilotMaterials>('materials_json'),
  },
  (table) => [
    uniqueIndex('uniq_rfp_email_messages_provider').on(table.pilotId, table.providerId),
    index('idx_rfp_email_messages_state').on(table.pilotId, table.state, table.receivedAt),
    index('idx_rfp_email_messages_conversation').on(table.conversationId, table.receivedAt),
  ],
);

/** One revision of one proposal that a conversation asked for. */
export const rfpEmailTasks = sqliteTable(
  'rfp_email_tasks',
  {
    id: text('id').primaryKey(),
    conversationId: conversationId(),
    /** The message that asked, or last answered. */
    inputId: text('input_id'),
    opportunityRef: text('opportunity_ref').notNull(),
    opportunityId: text('opportunity_id'),
    revision: integer('revision').notNull().default(1),
    state: text('state')
      .$type<'queued' | 'preparing' | 'awaiting_reply' | 'ready' | 'superseded' | 'failed'>()
      .notNull(),
    attempts: integer('attempts').notNull().default(0),
    workflowRunId: text('workflow_run_id'),
    /** Other conversations that wait for the same draft. */
    followers: jsonList<{ conversationId: string; inputId: string }>('followers'),
    error: text('error'),
    createdAt: time('created_at').notNull(),
    instruction: text('instruction').notNull(),
    content: text('content'),
    knowledgeSnapshot: jsonRecord('knowledge_snapshot'),
    sourceEvidence: jsonRecord('source_evidence'),
    explainWork: jsonRecord('explain_work'),
  },
  (table) => [index('idx_rfp_email_tasks_conversation').on(table.conversationId, table.state)],
);

export const rfpEmailOutbox = sqliteTable(
  'rfp_email_outbox',
  {
    id: text('id').primaryKey(),
    pilotId: pilotId(),
    conversationId: text('conversation_id'),
    taskId: text('task_id'),
    logicalKey: text('logical_key').notNull(),
    grantVersion: integer('grant_version').notNull(),
    kind: text('kind').$type<'verification' | 'digest' | 'notice' | 'question' | 'proposal'>().notNull(),
    state: text('state')
      .$type<'pending' | 'sending' | 'sent' | 'unconfirmed' | 'paused' | 'cancelled'>()
      .notNull(),
    sendAttempts: integer('send_attempts').notNull().default(0),
    providerId: text('provider_id'),
    threadId: text('thread_id'),
    error: text('error'),
    uncertainSince: time('uncertain_since'),
    createdAt: time('created_at').notNull(),
    // Copies from the envelope, for lists.
    recipient: text('recipient').notNull(),
    subject: text('subject').notNull(),
    messageId: text('message_id').notNull(),
    replyToMessageId: text('reply_to_message_id'),
    /** Up to many megabytes. It stands last because SQLite reads through a column to reach the next. */
    envelope: jsonRecord<EmailEnvelope>('envelope').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_rfp_email_outbox_key').on(table.logicalKey),
    index('idx_rfp_email_outbox_state').on(table.pilotId, table.state, table.createdAt),
    index('idx_rfp_email_outbox_conversation').on(table.conversationId),
    index('idx_rfp_email_outbox_task').on(table.taskId),
  ],
);
